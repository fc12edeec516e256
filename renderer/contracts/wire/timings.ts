import { SESSION_EXPIRED_REASON } from './names.ts'

/** Every connection of a client backs off and gives up on this schedule. All times are milliseconds. */
export const REMOTE_CONNECTION_TIMINGS = {
  reconnectBaseMs: 1000,
  reconnectMaxMs: 20_000,
  /** After a refusal that is no expired session, and after many failed attempts. */
  unauthorizedReconnectMs: 60_000,
  healthPingIntervalMs: 25_000,
  healthPingTimeoutMs: 5000,
  /** When a page comes back and wants to know at once. */
  resumeHealthPingTimeoutMs: 2500,
  /** Also the limit of the discovery request. */
  connectTimeoutMs: 15_000,
  /** How often a host may be asked at most whether an uncertain request went through. */
  evidenceRetryMinIntervalMs: 5000,
} as const

/** The desktop's own back end is near: a silence there means more and costs less to end. */
export const LOOPBACK_CONNECTION_TIMINGS = {
  reconnectBaseMs: 250,
  reconnectMaxMs: 5000,
  connectTimeoutMs: 10_000,
  requestTimeoutMs: 10_000,
  healthPingIntervalMs: 15_000,
  healthPingTimeoutMs: 5000,
} as const

/**
 * A pong deadline that fires this much late was itself held up, by a sleeping machine for instance. It is then
 * extended instead of declaring the socket dead, at most so many times for one probe.
 */
export const HEALTH_PROBE_LATE_TIMER_MS = 1000
export const HEALTH_PROBE_MAX_EXTENSIONS = 3

/** Between half of the ceiling and the ceiling, which doubles with each attempt, counted from 0. */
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

  /** The connection opened. */
  reset(): void {
    this.#attempt = 0
  }
}

const POLICY_VIOLATION = 1008

export function isRemoteSessionExpiredClose(code = 0, reason = ''): boolean {
  return code === POLICY_VIOLATION || reason === SESSION_EXPIRED_REASON
}

/** How base64 image data begins, by which images are found in the output of tools. The first match counts. */
export const IMAGE_BASE64_SIGNATURES = [
  { signature: 'iVBORw0KGgo', mimeType: 'image/png' },
  { signature: '/9j/', mimeType: 'image/jpeg' },
  { signature: 'R0lGOD', mimeType: 'image/gif' },
  { signature: 'UklGR', mimeType: 'image/webp' },
  { signature: 'PHN2Zw', mimeType: 'image/svg+xml' },
  { signature: 'PD94bWwg', mimeType: 'image/svg+xml' },
] as const
