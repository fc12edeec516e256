import { Switch } from '@heroui/react/switch'
import { useId } from 'react'
import type { SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { offersCrashReports } from '../../frame/telemetry/consent.ts'
import { t } from '../../frame/text/t.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { serviceUrls } from '../serviceUrls.ts'

export type ConsentChoices = Omit<SharedSettings['privacy'], 'consentDecided'>

export const NO_CONSENT: ConsentChoices = {
  productAnalytics: false,
  crashReports: false,
  nativeCrashDumps: false,
}

export function PrivacyConsentSwitches({
  choices,
  onChange,
}: {
  choices: ConsentChoices
  onChange: (choices: ConsentChoices) => void
}) {
  const { productAnalytics, crashReports, nativeCrashDumps } = choices
  const { telemetryDocument } = serviceUrls()
  return (
    <div className="flex flex-col gap-2 text-start">
      <ConsentSwitch
        title={t('Usage data')}
        description={t('Which features are used, without any text, names or paths.')}
        isSelected={productAnalytics}
        onChange={(isOn) => onChange({ ...choices, productAnalytics: isOn })}
      />
      {offersCrashReports() && (
        <>
          <ConsentSwitch
            title={t('Crash reports')}
            description={t('What went wrong, with paths, addresses and secrets removed.')}
            isSelected={crashReports}
            onChange={(isOn) =>
              onChange({ ...choices, crashReports: isOn, nativeCrashDumps: isOn && nativeCrashDumps })
            }
          />
          <ConsentSwitch
            title={t('Memory dumps of crashes')}
            description={t(
              crashReports
                ? 'They help us find difficult bugs, but may contain some of your text.'
                : 'Turn crash reports on first.',
            )}
            isSelected={nativeCrashDumps}
            isDisabled={!crashReports}
            onChange={(isOn) => onChange({ ...choices, nativeCrashDumps: isOn })}
          />
        </>
      )}
      {telemetryDocument && (
        <button
          type="button"
          className="self-start text-xs text-link underline"
          onClick={() => openExternalWithToast(telemetryDocument)}
        >
          {t('What is sent')}
        </button>
      )}
    </div>
  )
}

type SwitchProps = {
  title: string
  description: string
  isSelected: boolean
  isDisabled?: boolean
  onChange: (isOn: boolean) => void
}

function ConsentSwitch({ title, description, ...control }: SwitchProps) {
  const descriptionId = useId()
  return (
    <div className="flex items-center justify-between gap-4">
      <div>
        <p className="text-sm">{title}</p>
        <p id={descriptionId} className="text-xs text-muted">
          {description}
        </p>
      </div>
      <Switch {...control} size="sm" aria-label={title} aria-describedby={descriptionId} className="shrink-0">
        <Switch.Content>
          <Switch.Control>
            <Switch.Thumb />
          </Switch.Control>
        </Switch.Content>
      </Switch>
    </div>
  )
}
