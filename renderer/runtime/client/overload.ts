import { HEADERS } from '../../contracts/wire/names.ts'
import { RemoteRequestError } from './errors.ts'

const firstRetryDelayMs = 500

export function isOverloadStatus(status: number): boolean {
  return status === 429 || status === 503
}

export function isOverload(error: unknown): error is RemoteRequestError {
  return error instanceof RemoteRequestError && isOverloadStatus(error.status)
}

/** Returns the delay that the host requested, or else an exponential backoff. */
export function overloadRetryDelay(attempt: number, retryAfterMs: number | undefined): number {
  return retryAfterMs ?? firstRetryDelayMs * 2 ** attempt
}

/** Converts a `Retry-After` header, which contains seconds or a date, to a delay in milliseconds. */
export function parseRetryAfter(value: string | null): number | undefined {
  if (!value) return undefined
  const seconds = Number(value)
  const delay = Number.isNaN(seconds) ? Date.parse(value) - Date.now() : seconds * 1000
  return Number.isNaN(delay) ? undefined : Math.max(0, delay)
}

/**
 * Whether a request may be repeated. A change may only be repeated if it has a command id, by which the host
 * recognizes duplicates, or if the host reported that it never started. Otherwise a single commit could
 * become two.
 */
export function mayBeSentAgain(
  method: string,
  headers: Record<string, string>,
  refusal: RemoteRequestError,
): boolean {
  return method === 'GET' || HEADERS.commandId in headers || refusal.requestMayHaveCommitted === false
}
