import {
  FOLLOW_UP_GONE_CODE,
  HEADERS,
  NO_LIVE_SESSION_CODE,
  REQUEST_CLOSED_CODE,
} from '../../contracts/wire/names.ts'
import { t } from '../../frame/text/t.ts'

export type RequestPhase = 'presend' | 'dispatched'

export type RemoteRequestEvidence = {
  cause?: unknown
  requestPhase?: RequestPhase
  /** The host may have made the change although the call failed, so its state has to be read again. */
  requestMayHaveCommitted?: boolean
  /** The response headers that the creator of the client requested, by lower-case name. */
  responseEvidence?: Record<string, string>
  /** What the host has sent about the failure, besides the message. */
  details?: object | undefined
}

/** The outcome of a request is unknown, because the host no longer knows it or can't be asked. */
export const OUTCOME_UNKNOWN = 'outcome_unknown'

/**
 * The error of every failed request to a host. `status` is 0 if there was no answer, and 499 if the request
 * was cancelled.
 */
export class RemoteRequestError extends Error {
  override name = 'RemoteRequestError'
  readonly status: number
  readonly code: string
  readonly requestPhase: RequestPhase | undefined
  readonly requestMayHaveCommitted: boolean | undefined
  readonly responseEvidence: Record<string, string> | undefined
  readonly details: object | undefined

  constructor(message: string, status: number, code: string, evidence: RemoteRequestEvidence = {}) {
    super(message, evidence.cause === undefined ? undefined : { cause: evidence.cause })
    this.status = status
    this.code = code
    this.requestPhase = evidence.requestPhase
    this.requestMayHaveCommitted = evidence.requestMayHaveCommitted
    this.responseEvidence = evidence.responseEvidence
    this.details = evidence.details
  }
}

const neverSent = { requestPhase: 'presend', requestMayHaveCommitted: false } as const

export function certificateMismatchError(): RemoteRequestError {
  return new RemoteRequestError(
    t(
      "The server's certificate isn't the one this device was paired with, so nothing was sent. Pair it again if its certificate was replaced.",
    ),
    502,
    'certificate_fingerprint_mismatch',
    neverSent,
  )
}

/**
 * Creates the error for a request that wasn't sent, because the host can't be reached or can't prove its
 * identity.
 */
export function hostUnreachableError(cause?: unknown): RemoteRequestError {
  return new RemoteRequestError(t('remote.server.unreachable'), 0, 'network', { cause, ...neverSent })
}

export const describeOlderHost = () =>
  t('That machine has an older version of Quorvane. Update it there, then connect again.')

export function cancelledError(cause?: unknown): RemoteRequestError {
  return new RemoteRequestError('Remote request was cancelled.', 499, 'cancelled', { cause })
}

/** Adds to an error how far the request got, and whether the host may have acted on it. */
export function attachRequestFailureEvidence(
  error: unknown,
  dispatched: boolean,
  mutation: boolean,
): RemoteRequestError {
  const requestPhase = dispatched ? 'dispatched' : 'presend'
  const sentChange = mutation && dispatched
  if (!(error instanceof RemoteRequestError)) {
    const message = error instanceof Error ? error.message : 'Remote request failed.'
    return new RemoteRequestError(message, 0, 'network', {
      cause: error,
      requestPhase,
      requestMayHaveCommitted: sentChange,
    })
  }
  if (error.requestPhase !== undefined || error.requestMayHaveCommitted !== undefined) return error
  return new RemoteRequestError(error.message, error.status, error.code, {
    cause: error.cause,
    responseEvidence: error.responseEvidence,
    details: error.details,
    requestPhase,
    requestMayHaveCommitted: sentChange && leavesOutcomeOpen(error),
  })
}

/**
 * Whether the outcome is unknown after a request failed. Answers with a 4xx status are refusals, but after
 * timeouts, lost connections, gateway errors and unreadable answers the host may have acted. A host without
 * storage (507) has saved nothing.
 */
export function leavesOutcomeOpen({ status, code, requestMayHaveCommitted }: RemoteRequestError): boolean {
  if (requestMayHaveCommitted !== undefined) return requestMayHaveCommitted
  if (code === 'command_failed' || status === 501 || status === 507) return false
  const refused = status >= 400 && status < 500
  return !refused || status === 408 || status === 499
}

/**
 * Whether a proxy or tunnel reports that it can't reach the host. Cloudflare uses its own status codes from
 * 520 on.
 */
export const isGatewayFailure = (status: number): boolean =>
  [502, 503, 504].includes(status) || (status >= 520 && status <= 530)

/**
 * Whether the host itself never answered. An error from a gateway counts as no answer, unless it has a code
 * that only hosts send.
 */
export function isAnswerMissing({ status, code }: RemoteRequestError): boolean {
  return status === 0 || (isGatewayFailure(status) && UNANSWERED_CODES.has(code))
}

const UNANSWERED_CODES: ReadonlySet<string> = new Set(['request_failed', 'invalid_response', OUTCOME_UNKNOWN])

/**
 * Whether the host was unreachable or the connection was lost, as opposed to a request that the host refused.
 */
export function isHostConnectionError(error: unknown): boolean {
  if (error instanceof RemoteRequestError) return error.status === 0
  return error instanceof Error && error.cause !== undefined && isHostConnectionError(error.cause)
}

/** Whether a quick retry makes sense, because the host was unreachable or overloaded. */
export function isTransientHostError(error: unknown): boolean {
  if (isHostConnectionError(error)) return true
  return (
    error instanceof RemoteRequestError &&
    (error.status === 429 || isGatewayFailure(error.status)) &&
    error.code !== 'certificate_fingerprint_mismatch'
  )
}

/**
 * The header that shows who refused a request to an environment. `parent` means that its parent host refused.
 */
export const AUTHORITY_HEADER = HEADERS.environmentAuthority

/**
 * Codes of answers that say nothing about a token. A captive portal, a proxy or another program at the host's
 * address doesn't send our codes, and a host with remote access turned off doesn't check the token.
 */
const NOT_ABOUT_TOKENS: ReadonlySet<string> = new Set(['request_failed', 'invalid_response', 'foreign_host'])

/**
 * Whether the host rejected the refresh token, so that the user has to pair again. Expects the error of a
 * token refresh.
 */
export function isRefusedRefreshGrant(error: unknown): boolean {
  if (!(error instanceof RemoteRequestError) || NOT_ABOUT_TOKENS.has(error.code)) return false
  // The parent host, through which this one is reached, refused the request itself. So this host never
  // received the refresh token, which is still valid.
  if (error.responseEvidence?.[AUTHORITY_HEADER] === 'parent') return false
  return error.status === 401 || error.status === 403 || error.code === 'invalid_grant'
}

/**
 * Whether a message failed because the thread's agent isn't running, so that the thread can be started again
 * instead.
 */
export function isResumableSendError(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === NO_LIVE_SESSION_CODE
}

/**
 * Whether the user answered an agent's request too late: it was already answered, or the agent was stopped.
 */
export function isAnswerTooLate(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === REQUEST_CLOSED_CODE
}

/** Whether changing a queued message failed because it was already sent or removed. */
export function isFollowUpGone(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === FOLLOW_UP_GONE_CODE
}

/** Whether the host doesn't offer the procedure to its clients. An older procedure may work instead. */
export function isProcedureRefused(error: unknown): error is RemoteRequestError {
  return (
    error instanceof RemoteRequestError && error.status === 403 && error.code === 'git_procedure_not_allowed'
  )
}

/** Whether the host is too old to know the procedure. */
export function isProcedureUnknown(error: unknown): boolean {
  const isMissing = error instanceof RemoteRequestError && error.status === 404 && error.code === 'not_found'
  return isMissing || isProcedureRefused(error)
}
