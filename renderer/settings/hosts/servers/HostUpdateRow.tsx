/*
 * Follows a host's update from the check to the restart. The state lives in the remote servers
 * store under the connection key. This row requests it when the host is online, polls while the
 * host is working, and picks the control from the status: a check button, an install button or a
 * restart notice. Checking and installing share one async operation, so its busy flag and its
 * error cover both.
 */
import { CircleCheck, Download, Package, RefreshCw, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { confirmHostUpdate } from '../../../remote/servers/installHostUpdate.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'

const POLL_MS = 1000

/** Shows the version of a host that can update itself or be updated over SSH, and offers an update. */
export function HostUpdateRow({ server, isOnline }: { server: RemoteServer; isOnline: boolean }) {
  const key = remoteServerConnectionKey(server)
  const update = useRemoteServersStore(({ hostUpdates }) => hostUpdates[key])
  // The presence of the key counts, whatever its value is.
  const isRestarting = useRemoteServersStore(({ hostUpdateRestarts }) => key in hostUpdateRestarts)
  // Limits the "Up to date" message to checks started in this row, so a result that was already in
  // the store when the row appeared isn't announced.
  const [hasAsked, setAsked] = useState(false)
  const { busy, error, run } = useAsyncOperation()
  const { getHostUpdateState, checkHostUpdate, installHostUpdate } = useRemoteServersStore.getState()
  const status = update?.status ?? undefined
  // An available update counts as work, too, so polling continues between the check and the
  // download. The install button appears only when the status is downloaded.
  const isWorking =
    status?.type === 'checking' || status?.type === 'update-available' || status?.type === 'downloading'

  useEffect(() => {
    // Because isOnline is a dependency, a host that comes back, for example after a restart, is
    // asked again.
    if (isOnline) ignoreFailure(getHostUpdateState(key))
  }, [isOnline, key, getHostUpdateState])
  useEffect(() => {
    if (!isWorking) return undefined
    // The effect depends on the boolean and not on the status, so the same timer runs on when
    // checking turns into downloading.
    const timer = setInterval(() => ignoreFailure(getHostUpdateState(key)), POLL_MS)
    return () => clearInterval(timer)
  }, [isWorking, key, getHostUpdateState])

  function check(): void {
    setAsked(true)
    run(() => checkHostUpdate(key))
  }
  const install = () =>
    run(async () => {
      // Declining ends the operation without an error. The toast appears only after the install
      // call has succeeded.
      if (!(await confirmHostUpdate(key))) return
      await installHostUpdate(key)
      toast.success(t('The host is restarting…'))
    })
  function checkLabel(): string {
    // Comes first because isWorking is also true during a download, which would otherwise be
    // labeled as a check. A percentage of 41.6 is shown as 42%.
    if (status?.type === 'downloading')
      return t('Downloading {percent}%', { percent: Math.round(status.percent) })
    return busy || isWorking ? t('Checking…') : t('Check for updates')
  }
  // Until the store has a state for this host, the version recorded with the server is shown.
  // Without either, the text stays empty.
  const currentVersion = update?.currentVersion ?? server.appVersion
  // An error from this row's own last call takes precedence over the one that the host reports.
  const failure = error ?? (status?.type === 'error' ? t('The update failed. Try again later.') : undefined)
  return (
    <section className="flex flex-col gap-1 text-sm">
      <div className="flex flex-wrap items-center gap-2">
        <Package aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="flex-1">{currentVersion && t('Version {currentVersion}', { currentVersion })}</span>
        {isRestarting ? (
          <span role="status" className="flex items-center gap-2 text-muted">
            <RefreshCw aria-hidden className="size-4 animate-spin motion-reduce:animate-none" />
            {t('The host is restarting…')}
          </span>
        ) : status?.type === 'downloaded' ? (
          <Button isPending={busy} isDisabled={busy || !isOnline} onPress={install}>
            <Download />
            {t('Install {version}', { version: status.version })}
          </Button>
        ) : (
          <Button variant="secondary" isDisabled={busy || isWorking || !isOnline} onPress={check}>
            <RefreshCw className={busy || isWorking ? 'animate-spin motion-reduce:animate-none' : ''} />
            {checkLabel()}
          </Button>
        )}
      </div>
      {hasAsked && status?.type === 'update-not-available' && (
        <p role="status" className="flex items-center gap-1.5 text-xs text-muted">
          <CircleCheck aria-hidden className="size-3.5" />
          {t('Up to date')}
        </p>
      )}
      {failure && (
        <p role="alert" className="flex items-center gap-1.5 text-xs text-danger">
          <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
          {failure}
        </p>
      )}
    </section>
  )
}
