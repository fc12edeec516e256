import { connectedHost, findConnectedHost, PerHost } from './connectedHost.ts'
import { raiseConnectionGeneration } from './connectionGeneration.ts'

/**
 * The state of a paired host's event socket, which is kept between attempts to connect. The code that
 * registers it opens and closes the socket.
 */
export interface HostSocketEntry {
  /** The endpoint to which the socket connects. */
  readonly serverKey: string
  socket: HostSocket | null
  connecting: boolean
  reconnectTimer?: Timer
  connectTimeout?: Timer
  healthPingInterval?: Timer
  readonly reconnectPolicy: { nextDelay(): number; reset(): void }
  readonly health: {
    probe(socket?: HostSocket, options?: { force?: boolean; timeoutMs?: number }): void
    acceptPong(id: string | undefined): void
    noteActivity(): void
  }
  /** Connects now, unless an attempt is running or the last nudge was moments ago. */
  nudge(): void
  disposeFrames?(): void
  dispose(): void
}

export type HostSocket = Pick<WebSocket, 'readyState' | 'send' | 'close'>
type Timer = ReturnType<typeof setTimeout>

/**
 * The event sockets of paired hosts, by connection key. A socket that is no longer registered here was
 * replaced, and must not report anything more.
 */
export const hostEventSocketRegistry = {
  get: (connectionKey: string): HostSocketEntry | undefined => findConnectedHost(connectionKey)?.socket,

  set(connectionKey: string, entry: HostSocketEntry): void {
    connectedHost(connectionKey).socket = entry
  },

  /** Removes the socket from the registry and stops its timers. The caller has to close the socket itself. */
  forget(connectionKey: string): void {
    const host = findConnectedHost(connectionKey)
    if (!host?.socket) return
    clearTimeout(host.socket.reconnectTimer)
    clearTimeout(host.socket.connectTimeout)
    clearInterval(host.socket.healthPingInterval)
    host.socket = undefined
  },
}

/**
 * The version of each host's terminal protocol. With version 2, output continues where the connection broke.
 */
const terminalCursorSync = new PerHost<1 | 2>()
export function setTerminalCursorSync(connectionKey: string, version: 1 | 2): void {
  terminalCursorSync.set(connectionKey, version)
}
export function terminalCursorSyncOf(connectionKey: string): 1 | 2 | undefined {
  return terminalCursorSync.get(connectionKey)
}

/** Whether events are arriving from the host. */
export function isConnectionLive(connectionKey: string): boolean {
  return findConnectedHost(connectionKey)?.isLive === true
}

/**
 * Records whether the host's event socket is open. Losing the connection makes everything that was read from
 * the host stale. Opening the next socket doesn't, so that data read while reconnecting stays valid.
 */
export function setConnectionLive(connectionKey: string, isLive: boolean): void {
  if (isLive) connectedHost(connectionKey).isLive = true
  else if (isConnectionLive(connectionKey)) {
    connectedHost(connectionKey).isLive = false
    raiseConnectionGeneration(connectionKey)
  }
}

/** Returns the connection if messages can be sent over it now. */
export function liveHostConnection(
  connectionKey: string,
): (HostSocketEntry & { socket: HostSocket }) | undefined {
  const { isLive, socket: entry } = findConnectedHost(connectionKey) ?? {}
  return isLive && entry?.socket ? (entry as HostSocketEntry & { socket: HostSocket }) : undefined
}

const socketListeners = new Set<(connectionKey: string) => void>()

/** Notifies listeners when a host's event socket opens or is lost. */
export const hostSocketChanged = {
  send(connectionKey: string): void {
    for (const listener of socketListeners) listener(connectionKey)
  },
  listen(listener: (connectionKey: string) => void): () => void {
    socketListeners.add(listener)
    return () => socketListeners.delete(listener)
  },
}
