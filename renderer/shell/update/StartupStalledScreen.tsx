/*
 * Offers ways out of a slow start: wait on, restart, or get an update. The update store drives
 * what is shown, from the progress bar to the error and the update button. Failures of the host
 * calls made here are written to that same store, so they can appear in this screen's alert.
 */
import { Download, RefreshCw, RotateCw, TriangleAlert } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { updateProgressView } from './updateProgressView.ts'
import { useAppUpdateProgressStore } from './useAppUpdateProgressStore.ts'

/** Replaces the loading screen if that takes too long. */
export function StartupStalledScreen({ onKeepWaiting }: { onKeepWaiting: () => void }) {
  // The error needs both the phase and a text, so a message left over in another phase stays
  // hidden.
  const { phase, errorMessage } = useAppUpdateProgressStore()
  return (
    <main className="grid h-full place-items-center bg-content p-4">
      <div className="flex w-full max-w-md flex-col gap-4 rounded-panel border border-border p-5">
        <div className="flex gap-3">
          <TriangleAlert aria-hidden className="mt-0.5 size-5 shrink-0 text-warning" />
          <div>
            <h1 className="text-lg font-semibold">{t('Quorvane needs a restart')}</h1>
            <p className="mt-1 text-muted">
              {t('Quorvane is taking too long to start. A restart usually helps.')}
            </p>
          </div>
        </div>
        {phase === 'downloading' && <DownloadProgress />}
        {phase === 'error' && errorMessage && (
          <p role="alert" className="rounded-md bg-danger-soft px-3 py-2 text-danger">
            {errorMessage}
          </p>
        )}
        <div className="flex flex-wrap justify-end gap-2">
          <Button variant="ghost" onPress={onKeepWaiting}>
            {t('Keep waiting')}
          </Button>
          <Button variant="secondary" onPress={restart}>
            <RotateCw />
            {t('Restart now')}
          </Button>
          {hasClientCapability('nativeAppUpdates') && <UpdateButton />}
        </div>
      </div>
    </main>
  )
}

/**
 * Shows a measured bar when the total size is known, and a pulsing one otherwise. At 25 percent of
 * a known total, the bar is 25% wide and the number is shown. With a total of null or 0, the bar
 * stays at 50% and the number is left out, as is aria-valuenow, which is how a progressbar tells
 * assistive technology that its progress is indeterminate.
 */
function DownloadProgress() {
  const { downloadPercent, downloadTransferred, downloadTotal } = useAppUpdateProgressStore()
  const { determinate, percent } = updateProgressView(downloadPercent, downloadTransferred, downloadTotal)
  return (
    <div
      role="progressbar"
      aria-label={t('Downloading update')}
      aria-valuenow={determinate ? percent : undefined}
    >
      <div className="mb-1.5 flex items-center gap-2 text-xs text-muted">
        <Download aria-hidden className="size-3.5 animate-pulse" />
        <span className="flex-1">{t('Downloading update')}</span>
        {determinate && <span className="tabular-nums">{percent}%</span>}
      </div>
      <div className="h-1 overflow-hidden rounded-full bg-default">
        <div
          className={`h-full bg-accent transition-[width] ${determinate ? '' : 'animate-pulse'}`}
          style={{ width: `${determinate ? percent : 50}%` }}
        />
      </div>
    </div>
  )
}

/**
 * Moves from checking to installing as the phase changes. A downloaded update offers the
 * installation, with its version in the label if that is known. In the other phases the button
 * asks for a check, and is disabled while one runs or a download is under way. After an error it
 * is enabled, so the user can try again.
 */
function UpdateButton() {
  const { phase, version } = useAppUpdateProgressStore()
  if (phase === 'downloaded') {
    return (
      <Button onPress={() => callHost('installUpdate').catch(showFailure)}>
        {version ? t('Install {version}', { version }) : t('Install update')}
      </Button>
    )
  }
  const isChecking = phase === 'checking'
  return (
    <Button
      variant="secondary"
      isDisabled={isChecking || phase === 'downloading'}
      onPress={() => callHost('checkForUpdate').catch(showFailure)}
    >
      {isChecking ? <PixelLoader size="xs" /> : <RefreshCw />}
      {isChecking ? t('Checking…') : t('Check for updates')}
    </Button>
  )
}

/**
 * Relaunches the whole app if the native shell's bridge offers that. Otherwise, it only reloads
 * the page, which also covers a shell whose bridge is missing or lacks relaunchApp.
 */
function restart(): void {
  if (hasClientCapability('nativeShell') && readBridge()?.relaunchApp)
    callHost('relaunchApp').catch(showFailure)
  else location.reload()
}

/**
 * Reads the store through getState, because this runs in promise callbacks, where hooks can't be
 * called.
 */
function showFailure(error: unknown): void {
  useAppUpdateProgressStore.getState().setError(translateErrorMessage(error))
}
