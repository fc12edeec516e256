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
  /** Always opens a new socket, and updates all watched threads. */
  resyncInterestedThreads?: boolean
  /** Delays the first attempt, because the host was unreachable just now. */
  deferInitialConnect?: boolean
}

const OPENING = 0
const OPEN = 1

/**
 * Opens a host's event socket and keeps it open. May resolve before the socket is open. Later attempts happen
 * automatically.
 */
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

/**
 * Closes the event socket to a host. With `preserveReplayState`, the next socket resumes where this one
 * ended.
 */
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
