/*
 * Renders a page with a single switch that is bound to the shared settings store. The switch shows
 * the stored value and hands a change straight to the store's setter, so there is no local state
 * or save step.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { DEV_ROWS } from '../../search/rows/dev.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { SwitchRow } from '../../widgets/settingRows.tsx'

export function DevSettingsSection() {
  const settings = useSharedSettingsStore()
  return (
    <SettingsPage
      title={settingsSectionLabel('dev')}
      description={t('Settings for people who work on Quorvane itself.')}
    >
      <SwitchRow
        row={DEV_ROWS.disableCliHookPlugin}
        value={settings.disableCliHookPlugin}
        onChange={settings.setDisableCliHookPlugin}
      />
    </SettingsPage>
  )
}
