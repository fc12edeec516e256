import { connectedHost, findConnectedHost, PerHost } from './connectedHost.ts'
import { raiseConnectionGeneration } from './connectionGeneration.ts'

/** What a paired host's event socket needs between two attempts. Its owner opens and closes it. */
export interface HostSocketEntry {
  /** The endpoint it connects to. */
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
  /** Connects now, unless an attempt runs or the last nudge was just before. */
  nudge(): void
  disposeFrames?(): void
  dispose(): void
}

export type HostSocket = Pick<WebSocket, 'readyState' | 'send' | 'close'>
type Timer = ReturnType<typeof setTimeout>

/** One entry for each connection key. An entry that is no longer the key's has nothing left to say. */
export const hostEventSocketRegistry = {
  get: (connectionKey: string): HostSocketEntry | undefined => findConnectedHost(connectionKey)?.socket,

  set(connectionKey: string, entry: HostSocketEntry): void {
    connectedHost(connectionKey).socket = entry
  },

  /** Stops its timers; closing the socket is up to the caller. */
  forget(connectionKey: string): void {
    const host = findConnectedHost(connectionKey)
    if (!host?.socket) return
    clearTimeout(host.socket.reconnectTimer)
    clearTimeout(host.socket.connectTimeout)
    clearInterval(host.socket.healthPingInterval)
    host.socket = undefined
  },
}

/** How the host of a connection follows terminals: version 2 takes up a broken stream where it ended. */
const terminalCursorSync = new PerHost<1 | 2>()
export function setTerminalCursorSync(connectionKey: string, version: 1 | 2): void {
  terminalCursorSync.set(connectionKey, version)
}
export function terminalCursorSyncOf(connectionKey: string): 1 | 2 | undefined {
  return terminalCursorSync.get(connectionKey)
}

/** Whether events flow now. */
export function isConnectionLive(connectionKey: string): boolean {
  return findConnectedHost(connectionKey)?.isLive === true
}

/**
 * The generation changes at the loss, not when the next socket opens: what is read while the host is being
 * reached again then holds for the new connection.
 */
export function setConnectionLive(connectionKey: string, isLive: boolean): void {
  if (isLive) connectedHost(connectionKey).isLive = true
  else if (isConnectionLive(connectionKey)) {
    connectedHost(connectionKey).isLive = false
    raiseConnectionGeneration(connectionKey)
  }
}

/** The connection through which messages can be sent now. */
export function liveHostConnection(
  connectionKey: string,
): (HostSocketEntry & { socket: HostSocket }) | undefined {
  const { isLive, socket: entry } = findConnectedHost(connectionKey) ?? {}
  return isLive && entry?.socket ? (entry as HostSocketEntry & { socket: HostSocket }) : undefined
}

const socketListeners = new Set<(connectionKey: string) => void>()

/** Tells that a host's event socket opened or was lost. */
export const hostSocketChanged = {
  send(connectionKey: string): void {
    for (const listener of socketListeners) listener(connectionKey)
  },
  listen(listener: (connectionKey: string) => void): () => void {
    socketListeners.add(listener)
    return () => socketListeners.delete(listener)
  },
}
