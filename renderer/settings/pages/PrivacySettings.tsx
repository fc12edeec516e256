/*
 * Renders the switches for analytics and crash data, a note on where the host keeps keys and
 * tokens, and links to further documents. One helper gives each switch its row, value and change
 * handler. If telemetry is turned off for the installation, a notice appears and all three
 * switches are disabled, though they still show the stored choices.
 */
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { isTelemetryHardDisabled } from '../../frame/telemetry/consent.ts'
import { t } from '../../frame/text/t.ts'
import { serviceUrls } from '../../shell/serviceUrls.ts'
import { rowProps } from '../search/defineRows.ts'
import { PAGE_ROWS } from '../search/rows/pages.ts'
import { PRIVACY_ROWS as ROWS } from '../search/rows/privacy.ts'
import { SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { ExternalLinkButton } from '../widgets/ExternalLinkButton.tsx'
import { SwitchRow } from '../widgets/settingRows.tsx'

export function PrivacySettings() {
  const privacy = useSharedSettingsStore((settings) => settings.privacy)
  const secretsPlace = useSharedSettingsStore((settings) => settings.hostSecretsPlace)
  const isOff = isTelemetryHardDisabled()
  const { telemetryDocument, privacyPolicy } = serviceUrls()
  // `name` selects both the row and the stored value, so each key of `ROWS` must also exist in
  // `privacy`. A change passes on the full set of choices: turning `crashReports` off hands over
  // `nativeCrashDumps` as it was, and that switch is merely disabled.
  const choice = (name: keyof typeof ROWS) => ({
    row: ROWS[name],
    value: privacy[name],
    // A choice made here also answers the app's question about consent, so the user isn't asked again.
    onChange: (isOn: boolean) =>
      useSharedSettingsStore.getState().decidePrivacyConsent({ ...privacy, [name]: isOn }),
  })
  // The note on secrets is left out while their place is `unknown`, and any value but `key-store`
  // gets the text about the plain file. The last row needs at least one of the two links.
  return (
    <SettingsPage {...rowProps(PAGE_ROWS.privacy)}>
      {isOff && (
        <p className="rounded-md bg-content-fill px-3 py-2 text-xs text-muted">
          {t('Telemetry is turned off for this installation: nothing is sent.')}
        </p>
      )}
      <SwitchRow {...choice('productAnalytics')} isDisabled={isOff} />
      <SwitchRow {...choice('crashReports')} isDisabled={isOff} />
      <SwitchRow
        {...choice('nativeCrashDumps')}
        isDisabled={isOff || !privacy.crashReports}
        description={privacy.crashReports ? undefined : t('Turn crash reports on first.')}
      />
      {secretsPlace !== 'unknown' && (
        <SettingsRow
          title={t('Keys and tokens')}
          description={
            secretsPlace === 'key-store'
              ? t("Encrypted on this host's disk, with a key in its system's key store.")
              : t(
                  "In a file on this host's disk that only your account can read. The host has no key store to encrypt it.",
                )
          }
        />
      )}
      {(telemetryDocument || privacyPolicy) && (
        <SettingsRow title={t('Learn more')} description={t('How your data is handled')}>
          <div className="flex gap-2">
            <ExternalLinkButton href={telemetryDocument}>{t('What is sent')}</ExternalLinkButton>
            <ExternalLinkButton href={privacyPolicy}>{t('Privacy policy')}</ExternalLinkButton>
          </div>
        </SettingsRow>
      )}
    </SettingsPage>
  )
}
