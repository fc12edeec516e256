/*
 * Renders the form that decides where links open, how they are presented and what agents with
 * browser tools may do. Each row takes its value from the shared settings store and writes it back
 * through one setter, which gets the setting's name and its new value. The page keeps no state of
 * its own, so what it shows follows the store.
 */
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { BROWSER_ROWS as ROWS } from '../search/rows/browser.ts'
import { settingsSectionLabel } from '../sectionList.tsx'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../widgets/settingRows.tsx'

/**
 * React elements are immutable, so this one instance can serve both descriptions and every render.
 */
const CODE = <code className="font-mono" />

/** Browser settings. They apply to this machine only. */
export function BrowserSettingsPage() {
  // Without a selector, this subscribes to the whole store: a change to an unrelated setting
  // renders the page again, too.
  const { browser, setBrowserSetting } = useSharedSettingsStore()
  return (
    <SettingsPage title={settingsSectionLabel('browser')}>
      <SelectRow
        row={ROWS.linkOpenTarget}
        width={220}
        options={[
          { id: 'internal', label: t('In the built-in browser') },
          { id: 'system', label: t('In the default browser') },
        ]}
        value={browser.linkOpenTarget}
        onChange={(target) => setBrowserSetting('linkOpenTarget', target)}
      />
      <SelectRow
        row={ROWS.linkPresentationMode}
        width={220}
        options={[
          { id: 'panel', label: t('In a panel beside the thread') },
          { id: 'overlay', label: t('Over the whole window') },
        ]}
        value={browser.linkPresentationMode}
        onChange={(mode) => setBrowserSetting('linkPresentationMode', mode)}
      />
      <SwitchRow
        row={ROWS.allowEval}
        description={rich('Agents with browser tools can use <code>eval</code>.', { code: CODE })}
        value={browser.allowEval}
        onChange={(isAllowed) => setBrowserSetting('allowEval', isAllowed)}
      />
      <SwitchRow
        row={ROWS.allowDataAccess}
        description={rich(
          'Agents with browser tools can read <code>cookies</code> and <code>localStorage</code>.',
          { code: CODE },
        )}
        value={browser.allowDataAccess}
        onChange={(isAllowed) => setBrowserSetting('allowDataAccess', isAllowed)}
      />
    </SettingsPage>
  )
}
