/*
 * Follows the update state of a paired host and puts it into one line of text, with a button once
 * the update is downloaded. The state lives in the store. While the host is online, this component
 * asks for it repeatedly, and the type of the latest status sets the pace. Installing needs a
 * confirmation first. While it runs, polling pauses and a loader takes the place of the button.
 */
import { Download } from 'lucide-react'
import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAsyncOperation } from '../../frame/util/useAsyncOperation.ts'
import { confirmHostUpdate } from '../../remote/servers/installHostUpdate.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { ThreadDock, ThreadDockBody } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'

/**
 * Types that aren't listed here aren't polled. The steps up to the download are polled every
 * second, a finished download every 10 s.
 */
const POLL_MS: Partial<Record<string, number>> = {
  checking: 1000,
  'update-available': 1000,
  downloading: 1000,
  downloaded: 10_000,
}

/** Offers an update of the paired host on which the project is. */
export function HostUpdateNotice({ desktopId }: { desktopId: string }) {
  const status = useRemoteServersStore((servers) => servers.hostUpdates[desktopId]?.status)
  const isRestarting = useRemoteServersStore((servers) => desktopId in servers.hostUpdateRestarts)
  const isOnline = useRemoteServersStore((servers) => servers.runtime[desktopId]?.status === 'online')
  const { busy, error, run } = useAsyncOperation()
  const isWorking = busy || isRestarting

  // Undefined turns polling off. This also happens while there is no status yet, so the first one
  // has to come from elsewhere.
  const interval = isOnline && !isWorking && status ? POLL_MS[status.type] : undefined
  // Asks at once and then at each interval. The effect depends on the interval and not on the
  // status, so a new percentage doesn't restart the timer. A failed poll is ignored, and the next
  // one tries again.
  useEffect(() => {
    if (!interval) return
    const poll = () => ignoreFailure(useRemoteServersStore.getState().getHostUpdateState(desktopId))
    poll()
    const timer = setInterval(poll, interval)
    return () => clearInterval(timer)
  }, [desktopId, interval])

  async function begin(): Promise<void> {
    // The confirmation stays outside `run`. Inside, `busy` would announce a restart while the user
    // is still deciding.
    if (await confirmHostUpdate(desktopId)) run(install)
  }

  async function install(): Promise<void> {
    try {
      await useRemoteServersStore.getState().installHostUpdate(desktopId)
      toast.success(t('The host is restarting to update'))
    } catch (failure) {
      // A host that isn't ready to update isn't treated as an error: neither the success nor a
      // failure is shown. Other failures go on to `run`.
      if (!(failure instanceof Error && 'code' in failure && failure.code === 'host_update_not_ready'))
        throw failure
    }
  }

  // Work in progress comes first, because the stored status can still be `downloaded` during the
  // installation. A percentage of 41.6 is shown as 42%. For other types there is no text, and the
  // notice is hidden.
  function describe(): string | undefined {
    if (isWorking) return t('The host is restarting to update')
    if (status?.type === 'update-available')
      return t('Version {version} is available for the host', { version: status.version ?? '' })
    if (status?.type === 'downloading')
      return t('The host is downloading an update: {percent}%', { percent: Math.round(status.percent) })
    return status?.type === 'downloaded'
      ? t('Version {version} is ready on the host', { version: status.version })
      : undefined
  }
  const title = describe()
  if (!title) return null
  const button = status?.type === 'downloaded' && (
    <Button size="sm" variant="ghost" isDisabled={!isOnline} onPress={() => void begin()}>
      {t('Install and restart')}
    </Button>
  )
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={Download}
        title={title}
        actions={isWorking ? <PixelLoader size="sm" /> : button}
      />
      {error && <ThreadDockBody className="text-danger">{error}</ThreadDockBody>}
    </ThreadDock>
  )
}
