import { useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { parseSharedSettings } from '../../contracts/settings/parseSharedSettings.ts'
import { readSettingsCopy } from '../../contracts/settings/settingsCopy.ts'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'

const pickAppearance = (settings: SharedSettings) => ({
  themeMode: settings.themeMode,
  themePreset: settings.themePreset,
  customThemes: settings.customThemes,
  locale: settings.locale,
  sidebarTranslucency: settings.sidebarTranslucency,
  sidebarGlassTint: settings.sidebarGlassTint,
})

/**
 * Returns the language and appearance settings. Until the host has answered, they come from a copy of the
 * last session. Otherwise, the window would briefly be dark and in the system's language at each start.
 */
export function useAppearanceSettings() {
  const [stored] = useState(() => pickAppearance(parseSharedSettings(readSettingsCopy())))
  const isHydrated = useSharedSettingsStore((settings) => settings.sharedSettingsHydrated)
  const current = useSharedSettingsStore(useShallow(pickAppearance))
  return isHydrated ? current : stored
}
