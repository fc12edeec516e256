import { HEADERS } from '../../contracts/wire/names.ts'
import { RemoteRequestError } from './errors.ts'

const firstRetryDelayMs = 500

export function isOverloadStatus(status: number): boolean {
  return status === 429 || status === 503
}

export function isOverload(error: unknown): error is RemoteRequestError {
  return error instanceof RemoteRequestError && isOverloadStatus(error.status)
}

/** The host's own wish comes first. */
export function overloadRetryDelay(attempt: number, retryAfterMs: number | undefined): number {
  return retryAfterMs ?? firstRetryDelayMs * 2 ** attempt
}

/** The header's value, seconds or a date, as a delay. */
export function parseRetryAfter(value: string | null): number | undefined {
  if (!value) return undefined
  const seconds = Number(value)
  const delay = Number.isNaN(seconds) ? Date.parse(value) - Date.now() : seconds * 1000
  return Number.isNaN(delay) ? undefined : Math.max(0, delay)
}

/**
 * A change is sent twice only when the host replays a repeated command or said that it never began; otherwise
 * one commit could become two.
 */
export function mayBeSentAgain(
  method: string,
  headers: Record<string, string>,
  refusal: RemoteRequestError,
): boolean {
  return method === 'GET' || HEADERS.commandId in headers || refusal.requestMayHaveCommitted === false
}
