import { Fragment, type ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { usePendingActionsStore } from '../keyedActions.ts'
import { PAIRING_LINK_ACTION } from '../pairing/pairingLink.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServersState } from '../servers/types.ts'
import { selectBrowserBridgeClientServer, selectBrowserBridgeServer } from './selectBoundServer.ts'

interface GateProps {
  children: ReactNode
  /** Set while the caller is still loading the list of hosts. */
  checkingConnection?: boolean
  /** Shows the children as soon as a host is paired, even if its access token is missing. */
  allowOffline?: boolean
  /** Shown while no host is available, instead of the built-in prompt to pair with one. */
  fallback?: ReactNode
  onPair?: () => void
}

const centered = 'flex h-full w-full flex-col items-center justify-center gap-3 p-6'

/**
 * Renders its children once a host is available. If the page switches to another host, they are mounted anew.
 */
export function BrowserRemoteConnectionGate(props: GateProps) {
  return isBrowserHost() ? <Gate {...props} /> : props.children
}

function Gate({ children, checkingConnection = false, allowOffline = false, fallback, onPair }: GateProps) {
  const target = remoteServers((state) => targetKey(state, allowOffline))
  const isConnecting = remoteServers(({ runtime }) =>
    Object.values(runtime).some(({ status }) => status === 'connecting'),
  )
  const hasStandard = remoteServers((state) => selectBrowserBridgeServer(state) !== undefined)
  const isPairing = usePendingActionsStore(({ pending }) => pending[PAIRING_LINK_ACTION] === true)

  if (
    checkingConnection ||
    (target === undefined && isPairing) ||
    (!allowOffline && !hasStandard && isConnecting)
  ) {
    return (
      <div className={centered}>
        <PixelLoader size="lg" />
      </div>
    )
  }
  if (target !== undefined) return <Fragment key={target}>{children}</Fragment>
  if (fallback !== undefined) return fallback
  const pair = onPair ?? (() => usePanelStore.getState().openSettingsSection('remoteServers'))
  return (
    <div className={centered}>
      <p>{t('No paired host is available.')}</p>
      <Button size="sm" variant="secondary" onPress={pair}>
        {t('Pair with link')}
      </Button>
    </div>
  )
}

function targetKey(state: RemoteServersState, allowOffline: boolean): string | undefined {
  const standard = selectBrowserBridgeServer(state)
  const bound = selectBrowserBridgeClientServer(state)
  const target = standard
    ? (bound ?? standard)
    : allowOffline
      ? (bound ?? state.servers.find(({ isRefused }) => !isRefused))
      : undefined
  return target && remoteServerConnectionKey(target)
}
