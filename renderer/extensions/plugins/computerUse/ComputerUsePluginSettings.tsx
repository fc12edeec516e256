/*
 * Shows the settings for working behind a locked screen, which need a helper on the machine. The
 * controls appear only with a local backend on macOS; otherwise a row explains why they are
 * missing. The helper's status comes from the host and is replaced by the status in each outcome,
 * while the user's wish is kept in the shared settings. The two can differ, and the switch, the
 * repair button and the status text are all derived from comparing them.
 */
import { useState } from 'react'
import type {
  LockedComputerUseOutcome,
  LockedComputerUseStatus,
} from '../../../contracts/procedures/groups/desktop.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost, isMacPlatform } from '../../../runtime/bridge.ts'
import { hasClientCapability } from '../../../runtime/clientRuntime.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { PluginDetailSection } from '../page/PluginDetailSection.tsx'

const LOCKED_USE = msg('Work while the screen is locked')

/** Lets agents use the computer while the screen is locked, if the operating system supports that. */
export function ComputerUsePluginSettings() {
  const isLocal = hasClientCapability('localBackend')
  return (
    <PluginDetailSection title={t('Computer use')}>
      {isLocal && isMacPlatform() ? (
        <LockedComputerUseSettings />
      ) : (
        <SettingsRow
          title={t(LOCKED_USE)}
          description={isLocal ? t('This needs macOS.') : t('Set this up directly on that machine.')}
        />
      )}
    </PluginDetailSection>
  )
}

/**
 * The operation in progress. While one is set, the switches and the button are disabled.
 */
type Operation = 'install' | 'uninstall'

function LockedComputerUseSettings() {
  const settings = useSharedSettingsStore()
  const { computerUseLockedUse: isWanted, computerUseLockedUseDimDisplay: dims } = settings
  const {
    value: status,
    error: readError,
    change: setStatus,
  } = useLoaded('status', () => callHost('getLockedComputerUseStatus'))
  const [operation, setOperation] = useState<Operation>()
  const [actionError, setError] = useState<string>()
  // The error of an action hides one from reading the status. 'failed' has no entry in FAILURES,
  // so it leads to the general message.
  const error = actionError ?? (readError === undefined ? undefined : 'failed')
  // An unsigned build counts only while no helper is installed. It blocks turning the setting on,
  // but a setting that is already on can still be turned off.
  const isUnsigned = status !== undefined && !status.signed && !status.installed
  // The setting is on but the helper is missing, and this build could install it. This offers the
  // button for installing it without touching the switch.
  const isBroken = isWanted && status !== undefined && !status.installed && !isUnsigned

  // Returns true only if the host reports success. A rejected call and an outcome that isn't ok
  // both give false and leave an error to show.
  async function run(next: Operation): Promise<boolean> {
    setOperation(next)
    setError(undefined)
    let outcome: LockedComputerUseOutcome | undefined
    try {
      outcome = await callHost(next === 'install' ? 'installLockedComputerUse' : 'uninstallLockedComputerUse')
      // An unsuccessful outcome has a status too, so the row is updated before the error is
      // considered.
      setStatus(outcome.status)
      if (!outcome.ok) setError(outcome.error ?? 'failed')
    } catch {
      setError('failed')
    }
    setOperation(undefined)
    return outcome?.ok === true
  }

  // The setting and the helper change in opposite orders, so that the setting isn't turned on
  // without a helper.
  async function change(isOn: boolean): Promise<void> {
    if (!isOn) {
      // Turned off first, so the feature stays off even if removing the helper fails.
      settings.setComputerUseLockedUse(false)
      await run('uninstall')
    } else if (status?.installed || (await run('install'))) settings.setComputerUseLockedUse(true)
  }

  return (
    <div className="space-y-3 py-2">
      <SettingsRow title={t(LOCKED_USE)} description={statusText(status, operation, isWanted)}>
        <SwitchLabel
          aria-label={t(LOCKED_USE)}
          isSelected={isWanted}
          isDisabled={operation !== undefined || !status || (!isWanted && isUnsigned)}
          onChange={(isOn) => void change(isOn)}
        />
      </SettingsRow>
      <SettingsRow title={t('Dim the display while working')}>
        <SwitchLabel
          aria-label={t('Dim the display while working')}
          isSelected={dims}
          isDisabled={!isWanted || operation !== undefined}
          onChange={settings.setComputerUseLockedUseDimDisplay}
        />
      </SettingsRow>
      {isBroken && (
        <Button
          size="sm"
          variant="secondary"
          isPending={operation === 'install'}
          isDisabled={operation !== undefined}
          onPress={() => void run('install')}
        >
          {t('Install the helper')}
        </Button>
      )}
      <FormError text={error && t(FAILURES[error] ?? msg("The helper couldn't be changed."))} />
    </div>
  )
}

/**
 * The order of the checks matters: a running operation hides the status, and a missing status must
 * be handled before its fields are read. For an installed helper, the signature is ignored and
 * 'paused' wins over whether the setting is on.
 */
function statusText(
  status: LockedComputerUseStatus | undefined,
  operation: Operation | undefined,
  isWanted: boolean,
): string {
  if (operation) return operation === 'install' ? t('Installing…') : t('Removing…')
  if (!status) return t('Checking for the helper…')
  const { installed, signed, paused, needsRepair } = status
  if (!installed && !signed) return t("This build isn't signed, so the helper can't be installed.")
  if (installed) return paused ? t('Paused') : isWanted ? t('Installed') : t('Installed, but off')
  return needsRepair ? t('The helper needs to be repaired.') : t('Not installed')
}

/**
 * Keyed by the error codes of an outcome. The lookup gives undefined for other codes, and the
 * caller then falls back to a general message.
 */
const FAILURES: Readonly<Record<string, Message>> = {
  cancelled: msg('The installation was cancelled.'),
  unsupported_rule: msg("This system's policies don't allow the helper."),
  verification_failed: msg("The helper couldn't be verified."),
  unsigned_build: msg("This build isn't signed, so the helper can't be installed."),
  installer_missing: msg('The installer of the helper is missing.'),
  busy: msg('Another installation is in progress. Try again in a moment.'),
}
