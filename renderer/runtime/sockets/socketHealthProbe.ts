import {
  HEALTH_PROBE_LATE_TIMER_MS,
  HEALTH_PROBE_MAX_EXTENSIONS,
  REMOTE_CONNECTION_TIMINGS,
} from '../../contracts/wire/timings.ts'

export interface SocketHealthProbeOptions<Socket> {
  /** Whether the owner still uses this socket. */
  isCurrent: (socket: Socket) => boolean
  isOpen: (socket: Socket) => boolean
  send: (socket: Socket, text: string) => void
  onDead: (socket: Socket) => void
  timeoutMs?: number
}

interface Ping<Socket> {
  readonly id: string
  readonly socket: Socket
  readonly timeoutMs: number
  windowStart: number
  extensionsLeft: number
}

/**
 * Checks with pings, one at a time, whether the host behind a socket still answers. After a timeout, it waits
 * longer if the timer fired late, because the machine slept or the page was busy, or if the host has sent
 * anything else meanwhile. It does so only a few times for each ping.
 */
export class SocketHealthProbe<Socket> {
  readonly #options: SocketHealthProbeOptions<Socket>
  #ping: Ping<Socket> | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  #lastActivity = -Infinity

  constructor(options: SocketHealthProbeOptions<Socket>) {
    this.#options = options
  }

  /**
   * Sends a ping, unless one is pending. With `force`, replaces the pending one, for callers that need a
   * fresh answer soon.
   */
  probe(
    socket: Socket | null | undefined,
    { force = false, timeoutMs }: { force?: boolean; timeoutMs?: number } = {},
  ): void {
    const { isCurrent, isOpen, send, onDead } = this.#options
    if (!socket || !isCurrent(socket) || !isOpen(socket)) return
    if (this.#ping && !force) return
    this.reset()
    const ping = {
      id: crypto.randomUUID(),
      socket,
      timeoutMs: timeoutMs ?? this.#options.timeoutMs ?? REMOTE_CONNECTION_TIMINGS.healthPingTimeoutMs,
      windowStart: 0,
      extensionsLeft: force ? 1 : HEALTH_PROBE_MAX_EXTENSIONS,
    }
    this.#ping = ping
    try {
      send(socket, JSON.stringify({ type: 'ping', id: ping.id, sentAt: Date.now() }))
    } catch {
      this.reset()
      onDead(socket)
      return
    }
    this.#wait(ping)
  }

  /** Notes that the host still answers. Call for every message from it. */
  noteActivity(): void {
    this.#lastActivity = Date.now()
  }

  acceptPong(id: string | undefined): boolean {
    if (id === undefined || id !== this.#ping?.id) return false
    this.reset()
    return true
  }

  reset(): void {
    this.#ping = undefined
    clearTimeout(this.#timer)
  }

  #wait(ping: Ping<Socket>): void {
    ping.windowStart = Date.now()
    this.#timer = setTimeout(() => this.#expire(ping), ping.timeoutMs)
  }

  #expire(ping: Ping<Socket>): void {
    if (this.#ping !== ping) return
    if (!this.#options.isCurrent(ping.socket)) return this.reset()
    const isLate = Date.now() - (ping.windowStart + ping.timeoutMs) > HEALTH_PROBE_LATE_TIMER_MS
    const isBusy = this.#lastActivity >= ping.windowStart
    if ((isLate || isBusy) && ping.extensionsLeft > 0) {
      ping.extensionsLeft--
      return this.#wait(ping)
    }
    this.reset()
    this.#options.onDead(ping.socket)
  }
}
