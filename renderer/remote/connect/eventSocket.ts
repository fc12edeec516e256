import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { forgetConnectionSequences } from '../../runtime/connections/connectionSequences.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import type { RemoteServer } from '../servers/types.ts'
import { remoteServers } from '../servers/state.ts'
import { HostEventSocket } from './HostEventSocket.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { forgetRowSequences } from './rowSequences.ts'
import type { SocketCapabilities } from './describedHost.ts'

export interface EventStreamOptions {
  /** Opens a new socket in any case, and brings all watched threads up to date. */
  resyncInterestedThreads?: boolean
  /** The host was out of reach just now: the first attempt waits a little. */
  deferInitialConnect?: boolean
}

const OPENING = 0
const OPEN = 1

/** Keeps a host's event socket open from now on. Resolves after the first attempt; later ones go on by themselves. */
export async function startRemoteServerEventStream(
  server: RemoteServer,
  initialCapabilities?: SocketCapabilities,
  { resyncInterestedThreads = false, deferInitialConnect = false }: EventStreamOptions = {},
): Promise<void> {
  const key = remoteServerConnectionKey(server)
  const running = hostEventSocketRegistry.get(key)
  const readyState = running?.socket?.readyState
  const isAlive = running?.connecting || readyState === OPENING || readyState === OPEN
  if (running?.serverKey === server.endpoint && isAlive && !resyncInterestedThreads) {
    const { status } = remoteServers.getState().runtime[key] ?? {}
    if (readyState === OPEN && status === 'connecting') setRemoteServerStatus(key, 'online')
    return
  }
  closeRemoteServerEventSocket(key, { preserveReplayState: true })
  const socket = new HostEventSocket(key, server.endpoint, initialCapabilities, resyncInterestedThreads)
  hostEventSocketRegistry.set(key, socket)
  if (deferInitialConnect) socket.connectLater()
  else await socket.connect()
}

/** `preserveReplayState`: the next socket goes on where this one ended. */
export function closeRemoteServerEventSocket(
  connectionKey: string,
  { preserveReplayState = false }: { preserveReplayState?: boolean } = {},
): void {
  const running = hostEventSocketRegistry.get(connectionKey)
  hostEventSocketRegistry.forget(connectionKey)
  running?.dispose()
  if (preserveReplayState) return
  forgetConnectionSequences(connectionKey)
  forgetRowSequences(connectionKey)
}
