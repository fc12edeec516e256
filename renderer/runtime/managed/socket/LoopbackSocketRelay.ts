/*
 * Receives socket texts, holds them briefly, and posts them to the page as batches of decoded
 * frames. Requests enter through `take`; `#receive` queues each text, and `#flush` decodes, marks
 * gaps, coalesces and posts. At most one connection is current, and a new one starts with an empty
 * queue and its own gap marker. Unacknowledged batches of earlier sockets still count towards the
 * limits.
 */
import { classifyDesktopFrameText, type DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'
import type { SocketHandle } from '../../sockets/directSocket.ts'
import { coalesceDesktopFrames } from './coalesceDesktopFrames.ts'
import { createLostEventMarker } from './markLostEvents.ts'
import {
  LOOPBACK_WORKER_VERSION,
  type LoopbackWorkerMessage,
  type LoopbackWorkerReport,
  type LoopbackWorkerRequest,
} from './workerProtocol.ts'

/**
 * The first waiting text starts this delay and later ones don't extend it, so a steady stream
 * can't postpone the flush.
 */
const FLUSH_DELAY_MS = 8
/** Limits for the frames waiting in the worker and on the page together. */
const MAX_TEXTS = 4096
const MAX_BYTES = 16 * 1024 * 1024

interface Connection {
  readonly socketId: number
  readonly socket: SocketHandle
  readonly markLostEvents: (frame: DesktopFrame) => DesktopFrame[]
  texts: string[]
  bytes: number
  flushTimer?: ReturnType<typeof setTimeout>
}

/** The worker's side of the socket: receives and decodes frames, and posts them to the page in batches. */
export class LoopbackSocketRelay {
  readonly #openSocket: (url: string) => SocketHandle
  readonly #post: (report: LoopbackWorkerMessage<LoopbackWorkerReport>) => void
  readonly #unacknowledged = new Map<number, { socketId: number; count: number; bytes: number }>()
  /**
   * Sum of the entries in `#unacknowledged`. Texts still queued in the connection are counted
   * there instead.
   */
  readonly #total = { count: 0, bytes: 0 }
  #current: Connection | undefined
  #nextBatchId = 1

  constructor(
    openSocket: (url: string) => SocketHandle,
    post: (report: LoopbackWorkerMessage<LoopbackWorkerReport>) => void,
  ) {
    this.#openSocket = openSocket
    this.#post = post
  }

  take(request: LoopbackWorkerMessage<LoopbackWorkerRequest>): void {
    if (request.v !== LOOPBACK_WORKER_VERSION) return
    // Handled before the check for the current socket, because batches of a replaced socket must
    // still be released.
    if (request.type === 'ack') return this.#acknowledge(request.socketId, request.batchId)
    if (request.type === 'connect') return this.#connect(request.socketId, request.url)
    if (this.#current?.socketId !== request.socketId) return
    if (request.type === 'close') return this.#closeQuietly()
    try {
      this.#current.socket.send(request.data)
    } catch {
      // Ignore the failure, because the page's pings will detect that the socket is dead.
    }
  }

  #connect(socketId: number, url: string): void {
    this.#closeQuietly()
    const socket = this.#openSocket(url)
    const connection = { socketId, socket, markLostEvents: createLostEventMarker(), texts: [], bytes: 0 }
    this.#current = connection
    socket.onopen = () => this.#report(connection, { type: 'open' })
    socket.onmessage = ({ data }) => this.#receive(connection, String(data))
    socket.onclose = ({ code, reason }) => {
      // Queued frames have to go out before the close report, after which the page no longer
      // accepts frames for this socket.
      this.#flush(connection)
      this.#current = undefined
      this.#report(connection, { type: 'close', code, reason })
    }
  }

  #receive(connection: Connection, text: string): void {
    // Two bytes per UTF-16 code unit, so 16 MiB holds 8,388,608 of them.
    const bytes = 2 * text.length
    const isFull =
      this.#total.count + connection.texts.length >= MAX_TEXTS ||
      this.#total.bytes + connection.bytes + bytes > MAX_BYTES
    if (isFull) {
      // Drops the queued texts and detaches `onclose`, so the page gets `overflow` without a
      // `close` as well.
      this.#closeQuietly()
      return this.#report(connection, { type: 'overflow' })
    }
    connection.texts.push(text)
    connection.bytes += bytes
    // Flushes the whole queue, so an urgent frame never overtakes earlier ones.
    if (isUrgent(text)) this.#flush(connection)
    else connection.flushTimer ??= setTimeout(() => this.#flush(connection), FLUSH_DELAY_MS)
  }

  #flush(connection: Connection): void {
    const { socketId, texts, bytes, markLostEvents } = connection
    // After an urgent flush the old timer would otherwise cut short the wait of the next batch.
    clearTimeout(connection.flushTimer)
    Object.assign(connection, { flushTimer: undefined, texts: [], bytes: 0 })
    const frames = coalesceDesktopFrames(
      texts.flatMap((text) => markLostEvents(classifyDesktopFrameText(text))),
    )
    // With nothing to post, no acknowledgement would come back, so these texts must not be
    // counted.
    if (frames.length === 0) return
    const batchId = this.#nextBatchId++
    // Counts texts, not frames: 100 states merged into one frame still count as 100.
    this.#unacknowledged.set(batchId, { socketId, count: texts.length, bytes })
    this.#total.count += texts.length
    this.#total.bytes += bytes
    this.#report(connection, { type: 'frames', batchId, frames })
  }

  #acknowledge(socketId: number, batchId: number): void {
    const batch = this.#unacknowledged.get(batchId)
    // An unknown or already acknowledged batch also ends here, so nothing is subtracted twice.
    if (batch?.socketId !== socketId) return
    this.#unacknowledged.delete(batchId)
    this.#total.count -= batch.count
    this.#total.bytes -= batch.bytes
  }

  #closeQuietly(): void {
    if (!this.#current) return
    const { socket, flushTimer } = this.#current
    this.#current = undefined
    clearTimeout(flushTimer)
    // Detached before closing, so that the socket can't report anything more for this connection.
    socket.onopen = socket.onmessage = socket.onclose = null
    socket.close()
  }

  #report({ socketId }: Connection, report: LoopbackWorkerReport): void {
    this.#post({ v: LOOPBACK_WORKER_VERSION, socketId, ...report })
  }
}

/**
 * A match inside an event's content merely causes an early flush. The length test comes first, so
 * long texts aren't searched.
 */
const isUrgent = (text: string) => text.length < 160 && /"(?:pong|ready|resync-required)"/.test(text)
