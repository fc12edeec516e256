import { RefreshCw, Settings } from 'lucide-react'
import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { reconnectServer } from '../../../remote/connect/connections.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { restartManagedLoopbackDiscovery } from '../../../runtime/managed/discovery.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { ComposerNotice } from './ComposerNotice.tsx'

/**
 * How long an attempt to reconnect to the window's own host may take. After that, it counts as failed,
 * because this host reports only successful attempts.
 */
const MANAGED_RECONNECT_MS = 10_000

/** Shown while a host can't be reached. Without a `connectionKey`, that is the window's own host. */
export function RemoteConnectionDock({ connectionKey }: { connectionKey: string | undefined }) {
  const host = useRemoteServersStore(({ runtime }) => runtime[connectionKey ?? ''])
  const [isRestarting, setIsRestarting] = useState(false)
  useEffect(() => {
    if (!isRestarting) return
    const timer = setTimeout(() => setIsRestarting(false), MANAGED_RECONNECT_MS)
    return () => clearTimeout(timer)
  }, [isRestarting])

  if (host?.isExpired) {
    const openSettings = (
      <Button
        size="sm"
        variant="ghost"
        preventFocusOnPress
        onPress={() => usePanelStore.getState().openSettingsSection('remoteServers')}
      >
        <Settings />
        {t('Open settings')}
      </Button>
    )
    return (
      <ComposerNotice
        message={t('This device is no longer paired with the host. Pair it again.')}
        action={openSettings}
      />
    )
  }

  function reconnect() {
    setIsRestarting(!connectionKey)
    // Errors can be ignored, because this notice already shows the host's state.
    ignoreFailure(
      connectionKey
        ? reconnectServer(connectionKey, { wakesEnvironment: true })
        : restartManagedLoopbackDiscovery(),
    )
  }
  const isConnecting = isRestarting || host?.status === 'connecting'
  const lost = (host?.status === 'error' && host.message) || t("The host can't be reached.")
  return (
    <ComposerNotice
      message={isConnecting ? t('Connecting to the host…') : lost}
      // Let the user expand the reason why a host can't be used, because it may be too long for one line on a
      // phone.
      isExpandable={!isConnecting && host?.status === 'error'}
      action={
        <Button size="sm" variant="ghost" preventFocusOnPress isDisabled={isConnecting} onPress={reconnect}>
          <RefreshCw className={isConnecting ? 'animate-spin' : ''} />
          {isConnecting ? t('Connecting') : t('Reconnect')}
        </Button>
      }
    />
  )
}
