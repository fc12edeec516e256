import { SESSION_EXPIRED_REASON } from './names.ts'

/** When clients reconnect and time out, for all connections to other machines. In milliseconds. */
export const REMOTE_CONNECTION_TIMINGS = {
  reconnectBaseMs: 1000,
  reconnectMaxMs: 20_000,
  /**
   * Delay before reconnecting to a host that has refused access for another reason than an expired session,
   * or several times in a row.
   */
  unauthorizedReconnectMs: 60_000,
  healthPingIntervalMs: 25_000,
  healthPingTimeoutMs: 5000,
  /**
   * Shorter than usual, because a page that becomes active again should quickly find out whether its
   * connection still works.
   */
  resumeHealthPingTimeoutMs: 2500,
  /** The timeout for opening a socket, and for each of the requests before that. */
  connectTimeoutMs: 15_000,
  /**
   * After a lost answer, the client asks the host whether it has executed the request. This is meant as the
   * minimum time between two such questions, but nothing uses it.
   */
  evidenceRetryMinIntervalMs: 5000,
} as const

/**
 * The desktop's own back end is on the same machine. There, a missing answer more likely means that the back
 * end has failed than that the network is slow, and reconnecting is cheap. So these timeouts are short.
 */
export const LOOPBACK_CONNECTION_TIMINGS = {
  reconnectBaseMs: 250,
  reconnectMaxMs: 5000,
  connectTimeoutMs: 10_000,
  requestTimeoutMs: 10_000,
  healthPingIntervalMs: 15_000,
  healthPingTimeoutMs: 5000,
} as const

/**
 * How late the timer that waits for a pong may fire. If it is later than this, the timer itself was delayed,
 * for example because the machine was asleep. The client then waits longer instead of closing the socket, but
 * only a few times per probe.
 */
export const HEALTH_PROBE_LATE_TIMER_MS = 1000
export const HEALTH_PROBE_MAX_EXTENSIONS = 3

/**
 * Returns a random delay between half of the ceiling and the ceiling. The ceiling doubles with each attempt,
 * starting from attempt 0.
 */
export function jitteredBackoffDelay(attempt: number, baseMs: number, maxMs: number): number {
  const ceiling = Math.min(maxMs, baseMs * 2 ** attempt)
  return ceiling / 2 + (ceiling / 2) * Math.random()
}

export class ReconnectBackoff {
  #attempt = 0
  readonly #baseMs: number
  readonly #maxMs: number

  constructor({
    baseMs = REMOTE_CONNECTION_TIMINGS.reconnectBaseMs,
    maxMs = REMOTE_CONNECTION_TIMINGS.reconnectMaxMs,
  }: { baseMs?: number; maxMs?: number } = {}) {
    this.#baseMs = baseMs
    this.#maxMs = maxMs
  }

  nextDelay(): number {
    return jitteredBackoffDelay(this.#attempt++, this.#baseMs, this.#maxMs)
  }

  /** Makes the next attempt to reconnect use the shortest delay. Call this when the connection has opened. */
  reset(): void {
    this.#attempt = 0
  }
}

const POLICY_VIOLATION = 1008

export function isRemoteSessionExpiredClose(code = 0, reason = ''): boolean {
  return code === POLICY_VIOLATION || reason === SESSION_EXPIRED_REASON
}

/** The start of base64 image data, by which images are found in the output of tools. The first match wins. */
export const IMAGE_BASE64_SIGNATURES = [
  { signature: 'iVBORw0KGgo', mimeType: 'image/png' },
  { signature: '/9j/', mimeType: 'image/jpeg' },
  { signature: 'R0lGOD', mimeType: 'image/gif' },
  { signature: 'UklGR', mimeType: 'image/webp' },
  { signature: 'PHN2Zw', mimeType: 'image/svg+xml' },
  { signature: 'PD94bWwg', mimeType: 'image/svg+xml' },
] as const
