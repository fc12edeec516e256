import {
  type BaselineAck,
  type BaselineChunk,
  type TerminalSize,
  type TerminalWatchRequest,
  type TerminalWatchResult,
} from '../../renderer/contracts/wire/terminalWatch.ts'
import type { HostSocket } from '../hostModule.ts'
import type { Terminal } from './terminal.ts'
import { type ChunkedRequest, cutBaseline } from './cutBaseline.ts'

type Watch = {
  socket: HostSocket
  /**
   * The id that the window has chosen for this watch. Older clients send no id, and expect output without
   * positions.
   */
  watchId: string | undefined
  /**
   * The watched terminal. Undefined until the host has answered the window's request to watch it. New output
   * is sent from position `sentTo` on.
   */
  terminal: Terminal | undefined
  sentTo: number
  toldSize?: TerminalSize
  notFoundTimer?: NodeJS.Timeout
  /** For windows that receive the initial output in chunks. New output is only sent after the last chunk. */
  baseline?: { request: ChunkedRequest; unsent: BaselineChunk[]; unacknowledged: BaselineChunk[] }
}

/** Collects output for this long, since programs often write in tiny pieces. */
const GATHER_MS = 8
/** Pauses sending to a window that has this much unread data. */
const MAX_WAITING_BYTES = 256 * 1024
const RETRY_MS = 40
/**
 * How long a window's request to watch a shell waits for the shell to start. Clients send it before they
 * start the shell, and wait 10 seconds for an answer.
 */
const AWAIT_START_MS = 9_000
/**
 * The longest id that a window may watch. This limits memory, since a watch may wait for its terminal as long
 * as the window is open.
 */
const MAX_ID_LENGTH = 1_000
const MAX_WATCHES_OF_A_WINDOW = 500

/**
 * Sends terminal output to the windows that watch it. Output isn't queued for slow windows: they get what the
 * terminal still keeps, and if that leaves a gap, the client requests a new snapshot.
 */
export class TerminalWatches {
  readonly #find: (id: string) => Terminal | undefined
  readonly #watches = new Map<string, Map<HostSocket, Watch>>()
  readonly #timers = new Map<string, NodeJS.Timeout>()
  /** The ended shells about which each window has already been notified. */
  readonly #lost = new WeakMap<HostSocket, Set<string>>()

  constructor(find: (id: string) => Terminal | undefined) {
    this.#find = find
  }

  watch(socket: HostSocket, id: string, request: TerminalWatchRequest | undefined): void {
    if (id.length > MAX_ID_LENGTH || (request?.watchId.length ?? 0) > MAX_ID_LENGTH) return
    this.unwatch(socket, id)
    const watch: Watch = { socket, watchId: request?.watchId, terminal: undefined, sentTo: 0 }
    if (request?.version === 2) watch.baseline = { request, unsent: [], unacknowledged: [] }
    const count = [...this.#watches.values()].filter((others) => others.has(socket)).length
    if (count >= MAX_WATCHES_OF_A_WINDOW) return this.#giveUp(id, watch)
    const watches = this.#watches.get(id) ?? new Map<HostSocket, Watch>()
    this.#watches.set(id, watches.set(socket, watch))
    const terminal = this.#find(id)
    if (terminal) answer(id, watch, terminal)
    else if (this.#isNewlyLost(socket, id, request)) this.#giveUp(id, watch)
    else watch.notFoundTimer = setTimeout(() => this.#giveUp(id, watch), AWAIT_START_MS).unref()
  }

  /**
   * Whether the window wants to resume a shell that ended with an earlier run of the host. Returns true only
   * once for each window and shell. The host then answers immediately, so that the window can start a new
   * shell.
   */
  #isNewlyLost(socket: HostSocket, id: string, request: TerminalWatchRequest | undefined): boolean {
    if (!id.startsWith('shell:') || request?.version !== 2 || !request.resume) return false
    const lost = this.#lost.get(socket) ?? new Set<string>()
    const isNew = !lost.has(id)
    this.#lost.set(socket, lost.add(id))
    return isNew
  }

  has(id: string): boolean {
    return this.#watches.has(id)
  }

  acknowledge(socket: HostSocket, id: string, { watchId, throughCursor }: BaselineAck): void {
    const watch = this.#watches.get(id)?.get(socket)
    if (!watch?.baseline || watch.watchId !== watchId) return
    watch.baseline.unacknowledged = watch.baseline.unacknowledged.filter(
      ({ toCursor }) => toCursor > throughCursor,
    )
    sendChunks(id, watch)
    this.changed(id)
  }

  unwatch(socket: HostSocket, id: string): void {
    const watches = this.#watches.get(id)
    clearTimeout(watches?.get(socket)?.notFoundTimer)
    watches?.delete(socket)
    if (watches?.size === 0) this.#watches.delete(id)
  }

  socketClosed(socket: HostSocket): void {
    for (const id of this.#watches.keys()) this.unwatch(socket, id)
  }

  /**
   * Answers the windows that are waiting for this terminal to start. Windows that watched an earlier process
   * with the same id renew their watch themselves. Older clients without a `watchId` don't, so these also get
   * an answer.
   */
  started(id: string, terminal: Terminal): void {
    for (const watch of this.#watches.get(id)?.values() ?? []) {
      if (!watch.terminal || watch.watchId === undefined) answer(id, watch, terminal)
    }
  }

  /**
   * Sends new output or a changed size. The first output is sent immediately, since it may echo a key press;
   * more is collected for a moment.
   */
  changed(id: string): void {
    if (!this.#watches.has(id) || this.#timers.has(id)) return
    this.flush(id)
    if (this.#timers.has(id)) return
    this.#timers.set(
      id,
      setTimeout(() => this.flush(id), GATHER_MS),
    )
  }

  flush(id: string): void {
    clearTimeout(this.#timers.get(id))
    this.#timers.delete(id)
    const behind = [...(this.#watches.get(id)?.values() ?? [])].filter((watch) => !sendOutput(id, watch))
    if (behind.length > 0)
      this.#timers.set(
        id,
        setTimeout(() => this.flush(id), RETRY_MS),
      )
  }

  close(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer)
    for (const [id, watches] of this.#watches) for (const socket of watches.keys()) this.unwatch(socket, id)
  }

  #giveUp(id: string, watch: Watch): void {
    const { socket, watchId } = watch
    if (watchId === undefined) return
    this.unwatch(socket, id)
    sendResult(socket, id, watchId, { status: 'error', code: 'not-found', retryable: true })
  }
}

function answer(id: string, watch: Watch, terminal: Terminal): void {
  clearTimeout(watch.notFoundTimer)
  const snapshot = terminal.snapshot()
  watch.terminal = terminal
  watch.sentTo = snapshot.toCursor
  watch.toldSize = terminal.size
  if (watch.baseline) {
    watch.baseline.unsent = cutBaseline(snapshot, terminal.generation, watch.baseline.request)
    sendChunks(id, watch)
  } else if (watch.watchId !== undefined) sendResult(watch.socket, id, watch.watchId, snapshot)
  else watch.socket.send({ type: 'terminal-output', id, data: snapshot.data })
}

function sendChunks(id: string, { socket, baseline }: Watch): void {
  if (!baseline) return
  const { request, unsent, unacknowledged } = baseline
  while (unsent[0]) {
    const bytes = [...unacknowledged, unsent[0]].reduce((sum, { data }) => sum + Buffer.byteLength(data), 0)
    if (unacknowledged.length > 0 && bytes > request.maxWindowBytes) return
    const cursorSync = unsent.shift()!
    unacknowledged.push(cursorSync)
    socket.send({ type: 'terminal-watch-baseline-chunk', id, cursorSync })
  }
}

function sendResult(socket: HostSocket, id: string, watchId: string, result: TerminalWatchResult): void {
  socket.send({ type: 'terminal-watch-result', id, cursorSync: { version: 1, watchId, result } })
}

/** Returns false if the window is too far behind to receive more. */
function sendOutput(id: string, watch: Watch): boolean {
  const { socket, watchId, terminal, sentTo } = watch
  if (!terminal || watch.baseline?.unsent[0]) return true
  // Windows render output at the terminal's size, so a new size must be sent even without output.
  const isSizeTold = watchId === undefined || terminal.size === watch.toldSize
  if (terminal.output.end === sentTo && isSizeTold) return true
  if (socket.waitingBytes > MAX_WAITING_BYTES) return false

  const { output } = terminal
  watch.sentTo = output.end
  watch.toldSize = terminal.size
  // If output is missing, the client discards this frame and requests a new snapshot, so don't send any data.
  const fromCursor = output.start > sentTo && watchId !== undefined ? output.end : sentTo
  const data = output.read(fromCursor)
  if (watchId === undefined) {
    socket.send({ type: 'terminal-output', id, data })
    return true
  }
  const { generation, size } = terminal
  const terminalSize = { terminalColumns: size.cols, terminalRows: size.rows }
  const cursorSync = { watchId, generation, fromCursor, toCursor: output.end, ...terminalSize }
  socket.send({ type: 'terminal-output', id, data, cursorSync })
  return true
}
