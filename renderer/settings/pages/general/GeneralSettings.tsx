/*
 * Lays out the general settings page, where each row binds one shared setting to a control. Values
 * come from the shared settings store, and most changes go straight to its setters. The exceptions
 * check or extend the change first: the language rows validate the ID, and the Home switch also
 * moves drafts. A separate row offers to install the web app.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { GENERATED_TEXT_LANGUAGE_OPTIONS, isAppLocale, LOCALE_OPTIONS } from '../../../frame/text/locales.ts'
import { t } from '../../../frame/text/t.ts'
import { useWebAppInstallOffer, webAppInstallOffer } from '../../../frame/util/webAppInstallOffer.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { installsByHand } from '../../../runtime/values/platform.ts'
import { rowProps } from '../../search/defineRows.ts'
import { GENERAL_ROWS as ROWS } from '../../search/rows/general.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { SettingsPage, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../../widgets/settingRows.tsx'
import { AwakeConditionsRow } from './AwakeConditionsRow.tsx'
import { SidebarShortcutsPicker } from './SidebarShortcutsPicker.tsx'
import { switchHomeScope } from './switchHomeScope.ts'

export function GeneralSettings() {
  // Read without a selector, so the page follows every setting that its rows show.
  const settings = useSharedSettingsStore()
  // The select rows pass back plain IDs. For both languages, an ID that isn't an app locale is
  // stored as the option that follows something else: "system" for the app's language and
  // "match-app" for generated text. The Home row must call switchHomeScope and not the store's
  // setter, or open drafts in the home folder would stay behind when Home is turned off. The
  // install row appears only when the client reaches its host over the remote web transport.
  return (
    <SettingsPage title={settingsSectionLabel('general')}>
      <SelectRow
        row={ROWS.language}
        options={LOCALE_OPTIONS}
        value={settings.locale}
        onChange={(id) => settings.setLocale(isAppLocale(id) ? id : 'system')}
      />
      {isRemoteHttpWebsocketTransport() && <InstallAsAppRow />}
      <SelectRow
        row={ROWS.commitPrLanguage}
        options={GENERATED_TEXT_LANGUAGE_OPTIONS}
        value={settings.gitTextLanguage}
        onChange={(id) => settings.setGitTextLanguage(isAppLocale(id) ? id : 'match-app')}
      />
      <SelectRow
        row={ROWS.defaultNewThread}
        options={[
          { id: 'page', label: t('As a full page') },
          { id: 'panel', label: t('In a new pane') },
        ]}
        value={settings.newThreadMode}
        onChange={settings.setNewThreadMode}
      />
      <SwitchRow
        row={ROWS.launchAtStartup}
        value={settings.launchAtStartup}
        onChange={settings.setLaunchAtStartup}
      />
      <SwitchRow
        row={ROWS.startMinimized}
        value={settings.startMinimized}
        onChange={settings.setStartMinimized}
      />
      <SwitchRow row={ROWS.homeScope} value={settings.homeScopeEnabled} onChange={switchHomeScope} />
      <SwitchRow
        row={ROWS.newsLine}
        value={settings.newsLineEnabled}
        onChange={settings.setNewsLineEnabled}
      />
      <SwitchRow
        row={ROWS.newsLineActivity}
        value={settings.newsLineActivity}
        onChange={settings.setNewsLineActivity}
      />
      <SettingsRow {...rowProps(ROWS.sidebarShortcuts)}>
        <SidebarShortcutsPicker />
      </SettingsRow>
      <AwakeConditionsRow
        row={ROWS.preventSleep}
        value={settings.preventSleepWhen}
        onChange={settings.setPreventSleepWhen}
      />
      <AwakeConditionsRow
        row={ROWS.preventScreenLock}
        value={settings.preventScreenLockWhen}
        onChange={settings.setPreventScreenLockWhen}
      />
      <SwitchRow row={ROWS.closeToTray} value={settings.closeToTray} onChange={settings.setCloseToTray} />
      <SwitchRow
        row={ROWS.editorLsp}
        value={settings.editorLspEnabled}
        onChange={settings.setEditorLspEnabled}
      />
    </SettingsPage>
  )
}

function InstallAsAppRow() {
  // The offer is read through a hook, so the row can appear or disappear while the page is open.
  const isOffered = useWebAppInstallOffer()
  const isByHand = installsByHand()
  // The row needs at least one way to install: a prompt that the app can trigger, or steps that
  // the user follows.
  if (!isOffered && !isByHand) return null
  // The two conditions are used separately. The description follows isByHand, and the button
  // follows isOffered, so a platform with manual steps only gets the instructions without a
  // button.
  return (
    <SettingsRow
      title={t('Install as an app')}
      description={
        isByHand ? t('Press Share, then Add to Home Screen.') : t('Gives Quorvane its own window and icon.')
      }
    >
      {isOffered && (
        <Button variant="secondary" onPress={() => webAppInstallOffer.accept()}>
          {t('Install')}
        </Button>
      )}
    </SettingsRow>
  )
}
