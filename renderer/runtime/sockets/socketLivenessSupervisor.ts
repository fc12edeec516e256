import { LOOPBACK_CONNECTION_TIMINGS, ReconnectBackoff } from '../../contracts/wire/timings.ts'
import type { SocketHandle } from './directSocket.ts'
import { SocketHealthProbe } from './socketHealthProbe.ts'

export interface SocketLivenessOptions {
  /** A fixed delay between attempts instead of exponential backoff. */
  retryDelayMs?: number
  connectTimeoutMs?: number
  /** The number of consecutive failures after which `onEscalate` is called instead of `onRetry`. */
  maxLocalAttempts: number
  onRetry: () => void
  /** Called after `maxLocalAttempts` failures in a row. If omitted, connecting is retried forever. */
  onEscalate?: () => void
  /**
   * Called when a socket doesn't open in time or no longer responds. The owner must close it and call
   * `noteTransportFailure`.
   */
  onDead: (socket: SocketHandle) => void
}

type Timer = ReturnType<typeof setTimeout>

/**
 * Supervises one connection at a time: detects sockets that don't open or no longer answer, and schedules
 * reconnects.
 */
export class SocketLivenessSupervisor {
  readonly #options: SocketLivenessOptions
  readonly #backoff: ReconnectBackoff
  readonly #health: SocketHealthProbe<SocketHandle>
  #socket: SocketHandle | undefined
  #isOpen = false
  #isDisposed = false
  #failures = 0
  #retryTimer: Timer | undefined
  #connectTimer: Timer | undefined
  #pingTimer: Timer | undefined

  constructor(options: SocketLivenessOptions) {
    const { reconnectBaseMs, reconnectMaxMs, healthPingTimeoutMs } = LOOPBACK_CONNECTION_TIMINGS
    const { retryDelayMs, onDead } = options
    this.#options = options
    this.#backoff = new ReconnectBackoff({
      baseMs: retryDelayMs ?? reconnectBaseMs,
      maxMs: retryDelayMs ?? reconnectMaxMs,
    })
    this.#health = new SocketHealthProbe({
      isCurrent: (socket) => socket === this.#socket,
      isOpen: () => this.#isOpen,
      send: (socket, text) => socket.send(text),
      onDead: (socket) => {
        if (socket === this.#socket) onDead(socket)
      },
      timeoutMs: healthPingTimeoutMs,
    })
  }

  beginConnect(socket: SocketHandle): void {
    this.endSocket()
    this.#socket = socket
    const { connectTimeoutMs = LOOPBACK_CONNECTION_TIMINGS.connectTimeoutMs, onDead } = this.#options
    this.#connectTimer = setTimeout(() => onDead(socket), connectTimeoutMs)
  }

  markOpen(): void {
    clearTimeout(this.#connectTimer)
    this.#cancelRetry()
    this.#isOpen = true
    this.#failures = 0
    this.#backoff.reset()
    this.#health.reset()
    clearInterval(this.#pingTimer)
    this.#pingTimer = setInterval(
      () => this.#health.probe(this.#socket),
      LOOPBACK_CONNECTION_TIMINGS.healthPingIntervalMs,
    )
  }

  noteActivity(): void {
    this.#health.noteActivity()
  }

  acceptPong(id: string | undefined): boolean {
    return this.#health.acceptPong(id)
  }

  endSocket(): void {
    this.#socket = undefined
    this.#isOpen = false
    clearTimeout(this.#connectTimer)
    clearInterval(this.#pingTimer)
    this.#health.reset()
  }

  /** Schedules the next attempt to connect. Call when an attempt failed or an open socket was lost. */
  noteTransportFailure(): void {
    if (this.#isDisposed || this.#isOpen || this.#retryTimer !== undefined) return
    this.#failures++
    const { maxLocalAttempts, onEscalate, onRetry } = this.#options
    if (onEscalate && this.#failures >= maxLocalAttempts) {
      if (this.#failures === maxLocalAttempts) onEscalate()
      return
    }
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined
      onRetry()
    }, this.#backoff.nextDelay())
  }

  dispose(): void {
    this.#isDisposed = true
    this.#cancelRetry()
    this.endSocket()
  }

  #cancelRetry(): void {
    clearTimeout(this.#retryTimer)
    this.#retryTimer = undefined
  }
}
