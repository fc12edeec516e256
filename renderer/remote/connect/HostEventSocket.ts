import {
  isRemoteSessionExpiredClose,
  ReconnectBackoff,
  REMOTE_CONNECTION_TIMINGS,
} from '../../contracts/wire/timings.ts'
import { SESSION_EXPIRED_REASON } from '../../contracts/wire/names.ts'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { connectionResumePoint, connectionSequence } from '../../runtime/connections/connectionSequences.ts'
import {
  buildHostEventSocketUrl,
  setBoundedCatalogChanges,
  usesBoundedCatalogChanges,
} from '../../runtime/connections/hostFlags.ts'
import {
  hostEventSocketRegistry,
  hostSocketChanged,
  setConnectionLive,
  setTerminalCursorSync,
  type HostSocket,
  type HostSocketEntry,
} from '../../runtime/connections/hostEventSocketRegistry.ts'
import {
  closeThreadInterestWire,
  interestedThreadIds,
  openThreadInterestWire,
} from '../../runtime/connections/threadInterestWire.ts'
import { setAgentVisionSender } from '../../runtime/sockets/agentVision.ts'
import { SocketHealthProbe } from '../../runtime/sockets/socketHealthProbe.ts'
import type { HostSocketClientMessage } from '../../contracts/wire/frames.ts'
import { requireClient } from '../clients/clientFor.ts'
import { recoverWatchedThreads } from '../../threads/history/remote/recoverWatchedThreads.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { tokenSubjectOf } from '../servers/tokenSubjectOf.ts'
import { refreshTokenForSubject } from '../vault/refreshTokens.ts'
import { FrameDecoder } from './FrameDecoder.ts'
import { createHostFrameHandler } from './hostFrames.ts'
import {
  clearUnreachableLatch,
  latchUnreachable,
  setRemoteServerStatus,
  setSessionExpired,
} from '../clients/serverStatus.ts'
import { scheduleOwedRefresh, scheduleServerRefresh } from './refresh.ts'
import { socketCapabilitiesOf, type SocketCapabilities } from './describedHost.ts'
import { setRemoteTerminalSocketSender } from '../../terminal/feed/terminalFeeds.ts'

type Timer = ReturnType<typeof setTimeout>

const OPEN = 1
const { connectTimeoutMs, healthPingIntervalMs, reconnectBaseMs, reconnectMaxMs, unauthorizedReconnectMs } =
  REMOTE_CONNECTION_TIMINGS
/** After this many refusals in a row, connecting to the host is only retried at long intervals. */
const UNAUTHORIZED_RETRIES = 3
/**
 * The number of consecutive sockets that may fail to open although the host has just issued a ticket. After
 * that, the network probably blocks WebSockets. A single failure can also be a lost connection.
 */
const BLOCKED_SOCKETS = 3
/**
 * After a break shorter than this, such as in a tunnel or between two networks, notifications about missed
 * events are still shown. After a whole night, the user doesn't want one for each thread.
 */
const SHORT_BREAK_MS = 5 * 60_000
/**
 * When each host last sent a message, to calculate how long the connection was interrupted. Its socket may
 * only be closed much later.
 */
const lastHeard = new PerHost<number>()

/**
 * Keeps an event socket to a host open. Each socket resumes where the last one ended. Events of replaced
 * sockets are ignored, and an instance does nothing more once a newer one has taken over the host.
 */
export class HostEventSocket implements HostSocketEntry {
  readonly serverKey: string
  socket: WebSocket | null = null
  connecting = false
  reconnectTimer: Timer | undefined
  connectTimeout: Timer | undefined
  healthPingInterval: Timer | undefined
  readonly reconnectPolicy = new ReconnectBackoff()
  readonly health = new SocketHealthProbe<HostSocket>({
    isCurrent: (socket) => this.#isCurrent(socket),
    isOpen: (socket) => socket.readyState === OPEN,
    send: (socket, text) => socket.send(text),
    onDead: (socket) => this.#replace(socket),
  })
  readonly #key: string
  readonly #decoder: FrameDecoder
  #capabilities: SocketCapabilities | undefined
  /** Whether events may have been lost, so that the watched threads have to be read again. */
  #hasLostEvents: boolean
  #lostAfter: number | undefined
  /**
   * Whether the next socket starts at the newest event instead of resuming after the last one that arrived.
   * The stored epoch, which identifies the host's event numbering, is kept in both cases. It shows whether
   * the host has restarted, which makes all stored event numbers invalid.
   */
  #startsFromNewest = false
  #hasOpened = false
  #failures = 0
  #refusals = 0
  #unopened = 0
  #lastNudgeAt = -Infinity
  #heardAt: number | undefined

  constructor(
    connectionKey: string,
    endpoint: string,
    capabilities: SocketCapabilities | undefined,
    hasLostEvents: boolean,
  ) {
    this.#key = connectionKey
    this.serverKey = endpoint
    this.#capabilities = capabilities
    this.#hasLostEvents = hasLostEvents
    this.#decoder = new FrameDecoder(connectionKey, () => this.noteLostEvents())
  }

  /** Resolves when a socket was created or that has failed. The socket may not be open yet. */
  async connect(): Promise<void> {
    if (!this.#isCurrent() || this.connecting || this.socket) return
    this.connecting = true
    try {
      await this.#openSocket()
    } catch (error) {
      if (this.#isCurrent()) this.#noteFailure(error)
      return
    } finally {
      this.connecting = false
      if (this.#isCurrent() && !this.socket && !this.reconnectTimer) this.#reconnectLater()
    }
    if (!this.#isCurrent()) return
    const isFull = this.#hasLostEvents
    this.#hasLostEvents = false
    recoverWatchedThreads(this.#key, { isFull })
  }

  connectLater(): void {
    this.#reconnectLater(reconnectBaseMs)
  }

  nudge(): void {
    const spacing = Math.min(reconnectMaxMs, reconnectBaseMs * 2 ** this.#failures)
    if (!this.#isCurrent() || this.connecting || this.socket || this.#refusals >= UNAUTHORIZED_RETRIES) return
    if (Date.now() - this.#lastNudgeAt < spacing) return
    this.#lastNudgeAt = Date.now()
    this.#cancelReconnect()
    void this.connect()
  }

  /**
   * Call when an event is missing. Opens a new socket that resumes after the last event that arrived in
   * order.
   */
  noteLostEvents(): void {
    const sequence = connectionSequence(this.#key)
    // Events were lost at the same position before, so the host can't deliver the next one. Skip to the
    // newest.
    if (this.#lostAfter === sequence) this.#startsFromNewest = true
    this.#lostAfter = sequence
    this.#hasLostEvents = true
    if (this.socket) this.#replace(this.socket)
  }

  disposeFrames(): void {
    this.#decoder.stop()
  }

  dispose(): void {
    const { socket } = this
    this.#endSocket()
    this.#cancelReconnect()
    this.#decoder.dispose()
    closeQuietly(socket)
  }

  #isCurrent(socket?: HostSocket): boolean {
    return (
      hostEventSocketRegistry.get(this.#key) === this &&
      findRemoteServer(remoteServers.getState(), this.#key) !== undefined &&
      (socket === undefined || socket === this.socket)
    )
  }

  async #openSocket(): Promise<void> {
    const client = requireClient(this.#key)
    const [ticket, capabilities] = await Promise.all([
      client.websocketTicket(connectTimeoutMs),
      this.#capabilities ?? client.environment({ timeoutMs: connectTimeoutMs }).then(socketCapabilitiesOf),
    ])
    // The host may be updated before the next socket opens, so read its capabilities again then.
    this.#capabilities = undefined
    if (!this.#isCurrent()) return
    setBoundedCatalogChanges(this.#key, capabilities.boundedCatalogChanges)
    const { sequence, epoch } = connectionResumePoint(this.#key)
    const isResuming = !this.#startsFromNewest && (sequence > 0 || epoch !== undefined)
    const threadItemInterests = interestedThreadIds(this.#key)
    const url = buildHostEventSocketUrl(
      client.websocketUrl(ticket, isResuming ? sequence : null, { threadItemInterests }),
      {
        boundedCatalogChanges: usesBoundedCatalogChanges(this.#key),
        ...(isResuming && epoch !== undefined && { resume: { lastSeenEpoch: epoch } }),
      },
    )
    const socket = await remoteServers.getState().socketFactory(url)
    if (!this.#isCurrent()) return closeQuietly(socket)
    this.#adopt(socket, { capabilities, threadItemInterests, isResuming })
  }

  #adopt(
    socket: WebSocket,
    offer: { capabilities: SocketCapabilities; threadItemInterests: string[]; isResuming: boolean },
  ): void {
    this.socket = socket
    this.#hasOpened = false
    this.connectTimeout = setTimeout(() => this.#replace(socket), connectTimeoutMs)
    const handleFrame = createHostFrameHandler({
      connectionKey: this.#key,
      isResuming: offer.isResuming,
      isShortBreak: Date.now() - (lastHeard.get(this.#key) ?? 0) < SHORT_BREAK_MS,
      acceptPong: (id) => this.health.acceptPong(id),
      noteLostEvents: () => this.noteLostEvents(),
    })
    this.#decoder.start((frame) => {
      if (!this.#isCurrent(socket)) return
      try {
        handleFrame(frame)
      } catch (error) {
        // Report the error here. Otherwise, the decoder's queue would ignore it.
        captureRendererException(error, { featureArea: 'host-events' })
      }
    })
    socket.onmessage = ({ data }: { data: unknown }) => {
      if (!this.#isCurrent(socket)) return
      this.#heardAt = Date.now()
      this.health.noteActivity()
      if (typeof data === 'string') this.#decoder.push(data)
    }
    socket.onclose = ({ code, reason }) => this.#noteClose(socket, code, reason)
    // Ignore errors, because a close event with more information always follows.
    socket.onerror = () => undefined
    if (socket.readyState === OPEN) this.#noteOpen(socket, offer)
    else socket.onopen = () => this.#noteOpen(socket, offer)
  }

  #noteOpen(
    socket: WebSocket,
    {
      capabilities,
      threadItemInterests,
    }: { capabilities: SocketCapabilities; threadItemInterests: string[] },
  ): void {
    if (!this.#isCurrent(socket) || this.#hasOpened) return
    this.#hasOpened = true
    this.#startsFromNewest = false
    this.#failures = 0
    this.#refusals = 0
    this.#unopened = 0
    clearTimeout(this.connectTimeout)
    this.reconnectPolicy.reset()
    const send = (message: HostSocketClientMessage) => {
      if (!this.#isCurrent(socket) || socket.readyState !== OPEN) return false
      try {
        socket.send(JSON.stringify(message))
        return true
      } catch {
        return false // The socket has just closed.
      }
    }
    const { cursorSyncVersion } = capabilities
    setTerminalCursorSync(this.#key, cursorSyncVersion === 2 ? 2 : 1)
    setRemoteTerminalSocketSender(this.#key, send, cursorSyncVersion && { cursorSyncVersion })
    setAgentVisionSender(this.#key, send)
    openThreadInterestWire(this.#key, send, threadItemInterests)
    setConnectionLive(this.#key, true)
    this.healthPingInterval = setInterval(() => this.health.probe(this.socket), healthPingIntervalMs)

    clearUnreachableLatch(this.#key)
    const before = remoteServers.getState().runtime[this.#key]
    setRemoteServerStatus(this.#key, 'online')
    hostSocketChanged.send(this.#key)
    // Read the histories that couldn't be read while the socket was still opening.
    recoverWatchedThreads(this.#key, { isFull: false })
    const wasAway = before?.status === 'offline' || before?.status === 'error'
    // If the host's agents are unknown, or were still being detected, read them now, because nothing else
    // would retry that.
    if (wasAway || !before?.agentStatuses || before.agentStatuses.detecting) {
      scheduleServerRefresh(this.#key)
    } else scheduleOwedRefresh(this.#key)
  }

  #noteClose(socket: WebSocket, code: number, reason: string): void {
    if (!this.#isCurrent(socket)) return
    if (!isRemoteSessionExpiredClose(code, reason)) return this.#lose(socket)
    this.#endSocket()
    setRemoteServerStatus(this.#key, 'connecting')
    // If the session has expired, reconnect soon, because the client then fetches a new token. Other refusals
    // rarely resolve soon, so wait longer.
    this.#reconnectLater(reason === SESSION_EXPIRED_REASON ? reconnectBaseMs : unauthorizedReconnectMs)
  }

  #replace(socket: HostSocket): void {
    this.#lose(socket)
    closeQuietly(socket)
  }

  #lose(socket: HostSocket): void {
    if (!this.#isCurrent(socket)) return
    const hadOpened = this.#hasOpened
    this.#endSocket()
    if (!hadOpened) this.#noteUnopened()
    this.#reconnectLater()
  }

  /** Stops everything that uses the current socket. */
  #endSocket(): void {
    if (!this.socket) return
    this.socket.onopen = null
    this.socket.onmessage = null
    this.socket.onclose = null
    this.socket = null
    if (this.#heardAt !== undefined) lastHeard.set(this.#key, this.#heardAt)
    this.#hasOpened = false
    this.disposeFrames()
    clearTimeout(this.connectTimeout)
    clearInterval(this.healthPingInterval)
    this.health.reset()
    setRemoteTerminalSocketSender(this.#key, null)
    setAgentVisionSender(this.#key, undefined)
    closeThreadInterestWire(this.#key)
    setConnectionLive(this.#key, false)
    hostSocketChanged.send(this.#key)
  }

  #noteFailure(error: unknown): void {
    if (error instanceof RemoteRequestError && error.code === 'protocol_version_mismatch') {
      latchUnreachable(this.#key)
      return this.#giveUp(translateErrorMessage(error))
    }
    if (error instanceof RemoteRequestError && error.status === 401) {
      if (!this.#canRenewSession()) return this.#giveUp()
      this.#refusals++
      setRemoteServerStatus(this.#key, 'offline', t('remote.server.unreachable'))
      return this.#reconnectLater(this.#refusals >= UNAUTHORIZED_RETRIES ? unauthorizedReconnectMs : 0)
    }
    this.#refusals = 0
    this.#unopened = 0
    if (isHostConnectionError(error)) this.#noteUnreachable()
    else {
      this.#failures++
      setRemoteServerStatus(this.#key, 'error', translateErrorMessage(error))
    }
    this.#reconnectLater()
  }

  /** Whether this client can get a new access token for the host without pairing again. */
  #canRenewSession(): boolean {
    const server = findRemoteServer(remoteServers.getState(), this.#key)
    const subject = server && tokenSubjectOf(server)
    return subject !== undefined && refreshTokenForSubject(subject) !== undefined
  }

  #noteUnopened(): void {
    this.#unopened++
    if (this.#unopened < BLOCKED_SOCKETS) return this.#noteUnreachable()
    this.#failures++
    const message = t(
      "The host responds, but the WebSocket that Quorvane needs can't be opened. Try another network, or an address whose certificate this device trusts.",
    )
    // Mark the host as unreachable, because successful requests would otherwise set its status to online.
    latchUnreachable(this.#key)
    setRemoteServerStatus(this.#key, 'error', message)
  }

  #noteUnreachable(): void {
    this.#failures++
    setRemoteServerStatus(this.#key, 'offline', t('remote.server.unreachable'))
  }

  /**
   * Stops reconnecting, because only the user can solve the problem. Without a message, the status asks the
   * user to pair again.
   */
  #giveUp(message?: string): void {
    hostEventSocketRegistry.forget(this.#key)
    this.dispose()
    if (message === undefined) setSessionExpired(this.#key)
    else setRemoteServerStatus(this.#key, 'error', message)
  }

  #reconnectLater(minimumMs = 0): void {
    if (!this.#isCurrent()) return
    if (remoteServers.getState().runtime[this.#key]?.status === 'online')
      setRemoteServerStatus(this.#key, 'connecting')
    this.#cancelReconnect()
    this.reconnectTimer = setTimeout(
      () => {
        this.reconnectTimer = undefined
        void this.connect()
      },
      Math.max(minimumMs, this.reconnectPolicy.nextDelay()),
    )
  }

  #cancelReconnect(): void {
    clearTimeout(this.reconnectTimer)
    this.reconnectTimer = undefined
  }
}

/** Closes the socket. Some platforms throw if it is still connecting, which is ignored. */
function closeQuietly(socket: HostSocket | null): void {
  try {
    socket?.close()
  } catch {
    // The socket is no longer used, so a failure doesn't matter.
  }
}
