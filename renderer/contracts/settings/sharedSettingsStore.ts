import { create } from 'zustand'
import { ports } from './ports.ts'
import { writeSettingsCopy } from './settingsCopy.ts'
import { pickSettings, SettingsSync, type FlushOptions } from './settingsSync.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'
import { createSharedSettingsActions, type SharedSettingsActions } from './sharedSettingsActions.ts'

export type SharedSettingsState = SharedSettings &
  SharedSettingsActions & {
    /** Whether the settings have been read from the host. Until then every setting has its default. */
    sharedSettingsHydrated: boolean
  }

const sync = new SettingsSync(
  {
    read: readSharedSettings,
    write: (change, hydrated) =>
      useSharedSettingsStore.setState({ ...change, sharedSettingsHydrated: hydrated }),
  },
  () => ports.settingsHost,
)

/**
 * The settings of this window's host. An action changes them here immediately and then writes them to the
 * host. Changes that the host refuses are undone.
 */
export const useSharedSettingsStore = create<SharedSettingsState>()(() => ({
  ...DEFAULT_SHARED_SETTINGS,
  sharedSettingsHydrated: false,
  ...createSharedSettingsActions(sync, readSharedSettings, () => ports.settingsHost),
}))

/** Returns the settings without the store's actions. */
export function readSharedSettings(): SharedSettings {
  return pickSettings(useSharedSettingsStore.getState(), () => true) as SharedSettings
}

/**
 * Starts to sync this window's settings with its host. Call this at start-up, after setting
 * `ports.settingsHost`. Resolves when the first read has finished, even if it failed.
 */
export function startSharedSettings(): Promise<void> {
  return sync.start()
}

/** Resolves once the host's settings have been read. Never rejects, because a failed read is retried. */
export function waitForSharedSettingsHydration(): Promise<void> {
  return sync.whenHydrated()
}

/** Resolves when the host has answered all changes that were made so far. */
export function flushSharedSettings(options?: FlushOptions): Promise<void> {
  return sync.flush(options)
}

/** Applies settings that the host has already stored, without writing them back to it. */
export function applyDesktopSettingsPatch(patch: Partial<SharedSettings>): void {
  sync.applyHostValues(patch)
}

let settling = false
useSharedSettingsStore.subscribe((state) => {
  if (!state.sharedSettingsHydrated || settling) return
  settling = true
  // Combines several changes in a row into one write.
  queueMicrotask(() => {
    settling = false
    writeSettingsCopy(readSharedSettings())
    void sync.flush()
  })
})
