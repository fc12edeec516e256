import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { parseHostSocketClientMessage } from '../../renderer/contracts/wire/frames.ts'
import { SESSION_EXPIRED_REASON, SOCKET_PATH, SOCKET_QUERY } from '../../renderer/contracts/wire/names.ts'
import type { HostModule, HostSocket, SocketMessage } from '../hostModule.ts'
import { refuseForeignHost, type HostNames } from '../http/requestGuards.ts'
import { requestUrl } from '../http/requestUrl.ts'
import { deviceOf } from '../http/askingDevice.ts'
import type { Session } from '../http/session.ts'
import type { Sessions } from '../http/sessions.ts'
import type { Tickets } from '../http/tickets.ts'
import type { EventHub } from './eventHub.ts'
import { frameForInterests } from './omitRuntimeEvents.ts'

type Options = {
  events: EventHub
  names: HostNames
  sessions: Pick<Sessions, 'exists' | 'onRevoked'>
  tickets: Tickets<Session>
  messages: ReadonlyMap<string, SocketMessage>
  modules: readonly HostModule[]
}

/**
 * A client with more unread bytes is disconnected. It then reconnects and resumes, or reads a new snapshot.
 */
const MAX_WAITING_BYTES = 64 * 1024 * 1024
const MAX_MESSAGE_BYTES = 1024 * 1024
/** The maximum number of sockets per session. Each window of a client opens one. */
const MAX_SOCKETS = 64
const MAX_TIMER_MS = 2 ** 31 - 1
const ASK_EVERY_MS = 30_000
const MAX_UNANSWERED = 3
const ANSWERS_WITHIN_MS = 5000
/**
 * After this time without a ping, a page counts as suspended. Pages send one every 25 seconds, but browsers
 * run the timers of hidden pages only once a minute.
 */
const PAGE_SILENT_MS = 90_000
/** A slow client must first receive all buffered data before it sees a ping, so it gets more time. */
const MAX_UNANSWERED_WHILE_SLOW = 10

/** When the page last sent a message. Pings that its browser answers by itself don't count. */
type PageSigns = { lastAt: number }

export type EventSockets = {
  /** Handles a WebSocket upgrade request from any of the host's servers. */
  upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void
  /** Closes every connection, and waits until the close handlers have run. */
  close(): Promise<void>
}

/**
 * Serves the event socket. Every window gets all events in order, and can choose the
 * threads whose details it follows.
 */
export function serveEventSockets(options: Options): EventSockets {
  const { tickets, names, sessions } = options
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    perMessageDeflate: false,
  })
  const perSession = new Map<string, Map<WebSocket, PageSigns>>()
  sessions.onRevoked((id) => {
    for (const socket of perSession.get(id)?.keys() ?? []) socket.terminate()
  })
  /**
   * Open connections and their requests. Connections through a local proxy look like local ones. So when
   * remote access is switched off, only the request shows whether a connection has to be closed.
   */
  const streams = new Map<Duplex, IncomingMessage>()
  names.onClosed(() => {
    for (const [stream, request] of streams) if (!names.admits(request)) stream.destroy()
  })

  function upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
    stream.on('error', () => stream.destroy())
    streams.set(stream, request)
    stream.once('close', () => streams.delete(stream))
    const path = request.url?.split('?')[0] ?? ''
    const passThrough = options.modules.find((module) => module.passThrough?.claims(path))?.passThrough
    if (passThrough) {
      const passOn = async () => {
        refuseForeignHost(request, names)
        await passThrough.upgrade(request, stream, head)
      }
      return void passOn().catch(() => stream.destroy())
    }
    const query = admittedQuery(request, names)
    const session = query && tickets.redeem(query.get(SOCKET_QUERY.ticket))
    if (!session || !sessions.exists(session.id)) return refuse(stream, '401 Unauthorized')
    if ((perSession.get(session.id)?.size ?? 0) >= MAX_SOCKETS) return refuse(stream, '429 Too Many Requests')
    sockets.handleUpgrade(request, stream, head, (socket) => {
      const present = perSession.get(session.id) ?? new Map<WebSocket, PageSigns>()
      const signs = { lastAt: Date.now() }
      perSession.set(session.id, present.set(socket, signs))
      socket.on('message', () => (signs.lastAt = Date.now()))
      if (present.size === 1)
        for (const module of options.modules) module.sessionConnected?.(session.id, () => isAnyAwake(present))
      socket.once('close', () => {
        present.delete(socket)
        if (present.size > 0) return
        perSession.delete(session.id)
        for (const module of options.modules) module.sessionDisconnected?.(session.id)
      })
      endWhenGone(socket)
      connect(options, socket, session, query)
    })
  }
  return {
    upgrade,
    async close() {
      const open = [...sockets.clients]
      const closed = open.map((socket) => once(socket, 'close'))
      for (const socket of open) socket.terminate()
      // Includes connections passed through to another host: the HTTP server waits for all of them to close.
      for (const stream of streams.keys()) stream.destroy()
      await Promise.all(closed)
    },
  }
}

function refuse(stream: Duplex, status: string): void {
  // A client that never closes its side would keep the connection open forever.
  stream.once('finish', () => stream.destroy())
  stream.end(`HTTP/1.1 ${status}\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`)
}

/**
 * Closes sockets that no longer answer pings. When a phone leaves its network, TCP needs about 15 minutes to
 * notice, and the host sends no push messages to a phone that counts as connected.
 */
function endWhenGone(socket: WebSocket): void {
  let unanswered = 0
  const timer = setInterval(() => {
    if (unanswered >= (socket.bufferedAmount > 0 ? MAX_UNANSWERED_WHILE_SLOW : MAX_UNANSWERED))
      return socket.terminate()
    unanswered += 1
    socket.ping()
  }, ASK_EVERY_MS).unref()
  socket.on('pong', () => (unanswered = 0))
  socket.once('close', () => clearInterval(timer))
}

/**
 * Whether any of the client's pages is active. A sleeping phone keeps its sockets open, and some browsers
 * answer pings for a suspended page, so the page itself must also have sent a message recently.
 */
async function isAnyAwake(present: ReadonlyMap<WebSocket, PageSigns>): Promise<boolean> {
  const signal = AbortSignal.timeout(ANSWERS_WITHIN_MS)
  const speaking = [...present].filter(([, { lastAt }]) => Date.now() - lastAt < PAGE_SILENT_MS)
  const answers = speaking.map(([socket]) => {
    const answer = once(socket, 'pong', { signal })
    socket.ping()
    return answer
  })
  return Promise.any(answers).then(
    () => true,
    () => false,
  )
}

function admittedQuery(request: IncomingMessage, names: HostNames): URLSearchParams | undefined {
  try {
    refuseForeignHost(request, names)
    const { pathname, searchParams } = requestUrl(request)
    return pathname === SOCKET_PATH ? searchParams : undefined
  } catch {
    // Ignore the error, because the response to a refused upgrade has no body that could contain it.
    return undefined
  }
}

function connect(
  { events, messages, modules }: Options,
  socket: WebSocket,
  session: Session,
  query: URLSearchParams,
) {
  let interests = readInterests(query)
  const device = deviceOf(session)
  const host: HostSocket = {
    session,
    get waitingBytes() {
      return socket.bufferedAmount
    },
    send: (frame) => send(JSON.stringify(frame)),
  }
  function send(frame: string) {
    if (socket.readyState !== socket.OPEN) return
    if (socket.bufferedAmount > MAX_WAITING_BYTES) socket.terminate()
    else socket.send(frame)
  }

  host.send({ type: 'ready', seq: events.seq, epoch: events.epoch })
  const missed = missedEvents(events, query)
  if (!missed) host.send({ type: 'resync-required', seq: events.seq, reason: 'events_no_longer_kept' })
  else for (const event of missed) send(frameForInterests(event, interests, device))
  const unsubscribe = events.subscribe((event) => send(frameForInterests(event, interests, device)))

  const expiry = setTimeout(
    () => socket.close(1008, SESSION_EXPIRED_REASON),
    Math.min(session.expiresAt - Date.now(), MAX_TIMER_MS),
  )
  socket.on('message', (data: Buffer, isBinary) => {
    const message = isBinary ? undefined : parseHostSocketClientMessage(data.toString('utf8'))
    if (message?.type === 'ping') {
      host.send({ ...message, type: 'pong', receivedAt: Date.now() })
    } else if (message?.type === 'thread-item-interests') {
      interests = new Set(message.threadIds)
    } else if (message) {
      const row = messages.get(message.type)
      if (row && session.scopes.includes(row.scope)) row.handle(host, message as never)
    }
  })
  // An invalid frame closes the socket, and the client reconnects.
  socket.on('error', () => socket.terminate())
  socket.once('close', () => {
    clearTimeout(expiry)
    unsubscribe()
    for (const module of modules) module.socketClosed?.(host)
  })
}

/**
 * Returns the events since the client's last one, or undefined if they can't be determined and the
 * client must read a new snapshot.
 */
function missedEvents(events: EventHub, query: URLSearchParams) {
  if (query.has(SOCKET_QUERY.desktopInternal)) return []
  const seq = Number(query.get(SOCKET_QUERY.resumeSequence) ?? Number.NaN)
  if (!Number.isSafeInteger(seq) || seq < 0 || query.get(SOCKET_QUERY.resumeEpoch) !== events.epoch)
    return undefined
  return events.since(seq)
}

function readInterests(query: URLSearchParams): ReadonlySet<string> | undefined {
  const given = query.get(SOCKET_QUERY.threadItemInterests)
  return given === null ? undefined : new Set(given.split(',').filter(Boolean))
}
