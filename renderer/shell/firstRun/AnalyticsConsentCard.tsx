import { X } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readStoredFlag } from '../../contracts/settings/storedValues.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { isTelemetryHardDisabled, offersCrashReports } from '../../frame/telemetry/consent.ts'
import { t } from '../../frame/text/t.ts'
import { keepClearOfControls } from '../../frame/toast/keepClearOfControls.ts'
import { WELCOME_SEEN_KEY } from './useBackgroundWorkStore.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { type ConsentChoices, NO_CONSENT, PrivacyConsentSwitches } from './PrivacyConsentSwitches.tsx'

/**
 * Asks for consent to analytics at every start, until the user has decided. On the first start, the welcome
 * page asks instead.
 */
export function AnalyticsConsentCard() {
  const [mayAsk, setMayAsk] = useState(
    () =>
      readStoredFlag(WELCOME_SEEN_KEY, false) &&
      !isRemoteHttpWebsocketTransport() &&
      !isTelemetryHardDisabled(),
  )
  const isUndecided = useSharedSettingsStore(
    (settings) => settings.sharedSettingsHydrated && !settings.privacy.consentDecided,
  )
  return mayAsk && isUndecided ? <Card onDismiss={() => setMayAsk(false)} /> : null
}

function Card({ onDismiss }: { onDismiss: () => void }) {
  const [choices, setChoices] = useState<ConsentChoices>(() => useSharedSettingsStore.getState().privacy)
  const decide = useSharedSettingsStore((settings) => settings.decidePrivacyConsent)
  function dismissOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onDismiss()
  }
  return (
    <div
      ref={keepClearOfControls}
      role="dialog"
      aria-live="polite"
      aria-labelledby="telemetry-consent-heading"
      aria-describedby="telemetry-consent-description"
      className="fixed right-4 bottom-4 z-36 flex w-95 max-w-[calc(100vw-2rem)] flex-col gap-3 rounded-panel bg-overlay p-4 shadow-overlay"
      onKeyDownCapture={dismissOnEscape}
    >
      <div className="flex items-start gap-2">
        <div className="flex-1">
          <h2 id="telemetry-consent-heading" className="font-semibold">
            {t('Help make Quorvane better')}
          </h2>
          <p id="telemetry-consent-description" className="text-xs text-muted">
            {t('Choose what Quorvane may send. You can change this at any time.')}
          </p>
        </div>
        <IconButton size="sm" label={t('Close')} onPress={onDismiss}>
          <X />
        </IconButton>
      </div>
      <PrivacyConsentSwitches choices={choices} onChange={setChoices} />
      <div className="flex flex-wrap justify-end gap-2">
        <Button variant="ghost" onPress={() => decide(NO_CONSENT)}>
          {t('Allow none')}
        </Button>
        <Button variant="secondary" onPress={() => decide(choices)}>
          {t('Save choice')}
        </Button>
        <Button
          onPress={() =>
            decide({ ...NO_CONSENT, productAnalytics: true, crashReports: offersCrashReports() })
          }
        >
          {offersCrashReports() ? t('Allow both') : t('Allow')}
        </Button>
      </div>
    </div>
  )
}
