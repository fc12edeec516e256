import type * as z from 'zod'
import { BOUNDED_READS } from '../../contracts/wire/names.ts'
import type { HostRequests } from './core.ts'
import { RemoteRequestError } from './errors.ts'

/**
 * A read is "bounded" if the host limits the size of its answer as requested. Other hosts ignore the limits
 * and send their usual answer, so nothing is guaranteed about a `legacy` page.
 */
export type BoundedReadResult<Page> =
  | { negotiation: 'bounded'; page: Page }
  | { negotiation: 'legacy'; page: Partial<Page> }

export type BoundedReadErrorCode =
  | 'reads_echo_absent_after_negotiation'
  | 'reads_echo_mismatch'
  | 'bounded_response_invalid'
  | 'route_unavailable'
  | 'cursor_mismatch'
  | 'invalid_request'

/**
 * Thrown if a host doesn't support or confirm the requested size limits, rejects the position in a list, or
 * sends an invalid page. Also thrown if this client refuses to send an invalid request.
 */
export class BoundedReadError extends Error {
  override name = 'BoundedReadError'
  readonly code: BoundedReadErrorCode

  constructor(code: BoundedReadErrorCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

export function isBoundedReadError(error: unknown): error is BoundedReadError {
  return error instanceof BoundedReadError
}

/** Whether the host caused the error. False if this client refused to send the request. */
export function isBoundedReadProtocolError(error: unknown): error is BoundedReadError {
  return isBoundedReadError(error) && error.code !== 'invalid_request'
}

/** An earlier page from the host, which proves that it can limit the size of its answers. */
export type BoundedReadProof = { reads?: unknown }

/** Limits for the size of the answer, sent with the request. */
export type ByteLimits = { maxBytes?: number; maxDecodeBytes?: number }

export type BoundedRead<Schema extends z.ZodType> = {
  path: string
  record: Schema
  /** The name of the answer in error messages. */
  what: string
  /** Set if a 404 means that the host is too old for this request. */
  declaredOnly?: boolean
  body?: unknown
  signal?: AbortSignal
}

/** Requests an answer of limited size from a host that is known to support such limits. */
export async function readBounded<Schema extends z.ZodType>(
  client: HostRequests,
  read: BoundedRead<Schema>,
): Promise<z.output<Schema>> {
  return checkBoundedReadsEcho(await requestBounded(client, read), read.record, read.what)
}

/**
 * Asks for an answer of limited size from a host that may not support such limits. The result tells whether
 * the host applied them.
 */
export async function negotiateBounded<Schema extends z.ZodType>(
  client: HostRequests,
  read: BoundedRead<Schema>,
): Promise<BoundedReadResult<z.output<Schema>>> {
  const answer = await requestBounded(client, read)
  if (echoOf(answer) === undefined) {
    return { negotiation: 'legacy', page: answer as Partial<z.output<Schema>> }
  }
  return { negotiation: 'bounded', page: checkBoundedReadsEcho(answer, read.record, read.what) }
}

/**
 * Requests a page of limited size. `after` is the previous page, which proves that the host supports such
 * limits. Without it, the first page is requested, and the host may ignore the limits.
 */
export async function continueBounded<Schema extends z.ZodType>(
  client: HostRequests,
  read: BoundedRead<Schema>,
  after: BoundedReadProof | undefined,
): Promise<BoundedReadResult<z.output<Schema>>> {
  if (!after) return negotiateBounded(client, read)
  return { negotiation: 'bounded', page: await readBounded(client, read) }
}

export function checkBoundedReadsEcho<Schema extends z.ZodType>(
  answer: unknown,
  record: Schema,
  what: string,
): z.output<Schema> {
  const echo = echoOf(answer)
  if (echo === undefined) {
    throw new BoundedReadError(
      'reads_echo_absent_after_negotiation',
      `The host omitted the bounded reads echo on a ${what} response after negotiation.`,
    )
  }
  if (echo !== BOUNDED_READS) {
    throw new BoundedReadError(
      'reads_echo_mismatch',
      `The host echoed an unknown reads capability ("${echo}") on a ${what} response.`,
    )
  }
  const read = record.safeParse(answer)
  if (read.success) return read.data
  throw new BoundedReadError(
    'bounded_response_invalid',
    `The host echoed ${BOUNDED_READS} but sent a ${what} response missing required bounded fields.`,
    { cause: read.error },
  )
}

async function requestBounded(
  client: HostRequests,
  { path, what, declaredOnly = false, body, signal }: BoundedRead<z.ZodType>,
): Promise<unknown> {
  try {
    return await client.requestJson(path, { method: body === undefined ? 'GET' : 'POST', body, signal })
  } catch (error) {
    throw mapBoundedRouteError(error, what, declaredOnly)
  }
}

export function mapBoundedRouteError(error: unknown, what: string, declaredOnly: boolean): unknown {
  if (!(error instanceof RemoteRequestError)) return error
  const { status, code } = error
  const cause = { cause: error }
  if (status === 400 && code === 'invalid_reads_capability') {
    const message = `The host does not serve the bounded ${what} route.`
    return new BoundedReadError('route_unavailable', message, cause)
  }
  if (status === 400 && (code === 'invalid_thread_cursor' || code === 'invalid_project_cursor')) {
    const message = `The host rejected the bounded ${what} cursor; restart the bounded walk.`
    return new BoundedReadError('cursor_mismatch', message, cause)
  }
  if (status === 404 && declaredOnly) {
    const message = `The host predates the bounded ${what} route.`
    return new BoundedReadError('route_unavailable', message, cause)
  }
  return error
}

function echoOf(answer: unknown): string | undefined {
  if (typeof answer !== 'object' || answer === null || !('reads' in answer)) return undefined
  return typeof answer.reads === 'string' ? answer.reads : JSON.stringify(answer.reads)
}
