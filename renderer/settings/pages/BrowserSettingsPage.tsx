import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { BROWSER_ROWS as ROWS } from '../search/rows/browser.ts'
import { settingsSectionLabel } from '../sectionList.tsx'
import { SettingsPage } from '../SettingsForm.tsx'
import { SelectRow } from '../widgets/settingRows.tsx'

/** Of this machine alone. What only agents' access to pages would need isn't here: they have none. */
export function BrowserSettingsPage() {
  const { browser, setBrowserSetting } = useSharedSettingsStore()
  return (
    <SettingsPage title={settingsSectionLabel('browser')}>
      <SelectRow
        row={ROWS.linkOpenTarget}
        options={[
          { id: 'internal', label: t('In the built-in browser') },
          { id: 'system', label: t("In the system's browser") },
        ]}
        value={browser.linkOpenTarget}
        onChange={(target) => setBrowserSetting('linkOpenTarget', target)}
      />
      <SelectRow
        row={ROWS.linkPresentationMode}
        options={[
          { id: 'panel', label: t('In a panel beside the thread') },
          { id: 'overlay', label: t('Over the whole window') },
        ]}
        value={browser.linkPresentationMode}
        onChange={(mode) => setBrowserSetting('linkPresentationMode', mode)}
      />
    </SettingsPage>
  )
}
