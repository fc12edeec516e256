/*
 * Shows the display options that the usage pages of the own host and of paired hosts have in
 * common. Each control reads its value from the shared settings store and writes it back through
 * `changeUsageSetting`, which the other usage settings use as well.
 */
import { startTransition } from 'react'
import type { UsageSettings } from '../../contracts/settings/settingsGroups.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { rowProps } from '../../settings/search/defineRows.ts'
import { USAGE_ROWS as ROWS } from '../../settings/search/rows/usage.ts'
import { SettingsGroup, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { ProviderMultiSelect } from '../../settings/widgets/ProviderMultiSelect.tsx'
import { SwitchRow } from '../../settings/widgets/settingRows.tsx'
import { usageProviderEntries } from '../usageProviders.ts'

/**
 * The type parameter ties the value to the name, so a number for a switch such as `showInSidebar`
 * doesn't compile.
 */
export function changeUsageSetting<Name extends keyof UsageSettings>(
  name: Name,
  value: UsageSettings[Name],
): void {
  // React runs the callback at once, so the setter has been called when this function returns.
  // Callers that request usage right after a change depend on that order.
  startTransition(() => useSharedSettingsStore.getState().setUsageSetting(name, value))
}

/** Settings for how this window shows the usage of any machine. */
export function UsageDisplaySettings({ showHostNote = false }: { showHostNote?: boolean }) {
  // The switch and the list of hidden providers are separate settings. Turning the sidebar display
  // off only dims the list, and the selection is still there when it is turned on again.
  const { showInSidebar, sidebarHiddenProviders, showEstimatedCost } = useSharedSettingsStore(
    (state) => state.usage,
  )
  // The profiles are needed because the selectable providers are derived from them.
  const profiles = useSharedSettingsStore((state) => state.agentInstances)
  return (
    <SettingsGroup
      title={t('Display')}
      description={showHostNote && t('These settings apply to this window, not to the other machine.')}
    >
      <SwitchRow
        row={ROWS.showInSidebar}
        value={showInSidebar}
        onChange={(isOn) => changeUsageSetting('showInSidebar', isOn)}
      />
      <SettingsRow {...rowProps(ROWS.sidebarVisibility)} className={showInSidebar ? '' : 'opacity-60'}>
        <ProviderMultiSelect
          providers={usageProviderEntries(profiles)}
          hiddenIds={sidebarHiddenProviders}
          showInSidebar={showInSidebar}
          onChange={(hidden) => changeUsageSetting('sidebarHiddenProviders', hidden)}
        />
      </SettingsRow>
      <SwitchRow
        row={ROWS.showEstimatedCost}
        value={showEstimatedCost}
        onChange={(isOn) => changeUsageSetting('showEstimatedCost', isOn)}
      />
    </SettingsGroup>
  )
}
