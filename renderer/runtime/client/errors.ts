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
  /** The host may have carried out the change although the call failed: read its state again. */
  requestMayHaveCommitted?: boolean
  /** The headers that the client's owner asked to see, by lower-case name. */
  responseEvidence?: Record<string, string>
}

/** The host was asked for an outcome, and no longer knows it. */
export const OUTCOME_UNKNOWN = 'outcome_unknown'

/** The failure of every request to a host. `status` is 0 when no answer came and 499 for a cancellation. */
export class RemoteRequestError extends Error {
  override name = 'RemoteRequestError'
  readonly status: number
  readonly code: string
  readonly requestPhase: RequestPhase | undefined
  readonly requestMayHaveCommitted: boolean | undefined
  readonly responseEvidence: Record<string, string> | undefined

  constructor(message: string, status: number, code: string, evidence: RemoteRequestEvidence = {}) {
    super(message, evidence.cause === undefined ? undefined : { cause: evidence.cause })
    this.status = status
    this.code = code
    this.requestPhase = evidence.requestPhase
    this.requestMayHaveCommitted = evidence.requestMayHaveCommitted
    this.responseEvidence = evidence.responseEvidence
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

/** For a host that nothing was sent to, because it can't be reached or can't prove who it is. */
export function hostUnreachableError(cause?: unknown): RemoteRequestError {
  return new RemoteRequestError(t('remote.server.unreachable'), 0, 'network', { cause, ...neverSent })
}

export const describeOlderHost = () =>
  t('Quorvane on that machine is older than here. Update it there, and connect again.')

export function cancelledError(cause?: unknown): RemoteRequestError {
  return new RemoteRequestError('Remote request was cancelled.', 499, 'cancelled', { cause })
}

/** Says how far a failed request got and whether the host may have acted on it. */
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
    requestPhase,
    requestMayHaveCommitted: sentChange && leavesOutcomeOpen(error),
  })
}

/**
 * Whether a failure after sending leaves it open what the host did. A 4xx answer is a refusal; time-outs, lost
 * connections, gateway errors and successes with an unreadable body are not. A host without room (507) has stored
 * nothing.
 */
export function leavesOutcomeOpen({ status, code, requestMayHaveCommitted }: RemoteRequestError): boolean {
  if (requestMayHaveCommitted !== undefined) return requestMayHaveCommitted
  if (code === 'command_failed' || status === 501 || status === 507) return false
  const refused = status >= 400 && status < 500
  return !refused || status === 408 || status === 499
}

/** What a proxy or tunnel answers for a host that it doesn't reach. Cloudflare has numbers of its own for that, from 520 on. */
export const isGatewayFailure = (status: number): boolean =>
  [502, 503, 504].includes(status) || (status >= 520 && status <= 530)

/** No answer of the host came, as opposed to one that tells of a gateway's failure: those have a code of their own. */
export function isAnswerMissing({ status, code }: RemoteRequestError): boolean {
  return status === 0 || (isGatewayFailure(status) && UNANSWERED_CODES.has(code))
}

const UNANSWERED_CODES: ReadonlySet<string> = new Set(['request_failed', 'invalid_response', OUTCOME_UNKNOWN])

/** The host could not be reached or the connection was lost, as opposed to an answer that refused the request. */
export function isHostConnectionError(error: unknown): boolean {
  if (error instanceof RemoteRequestError) return error.status === 0
  return error instanceof Error && error.cause !== undefined && isHostConnectionError(error.cause)
}

/** Worth one quick retry: the host was out of reach or too busy for the moment. */
export function isTransientHostError(error: unknown): boolean {
  if (isHostConnectionError(error)) return true
  return (
    error instanceof RemoteRequestError &&
    (error.status === 429 || isGatewayFailure(error.status)) &&
    error.code !== 'certificate_fingerprint_mismatch'
  )
}

/** Set on refusals of a host that is reached through another one: `parent` when it was that other one. */
export const AUTHORITY_HEADER = HEADERS.environmentAuthority

/**
 * Answers that say nothing of a token: a hotel's login page, a proxy or another program at the host's address has no code of
 * ours, and a host whose remote access is off looks at no token.
 */
const NOT_ABOUT_TOKENS: ReadonlySet<string> = new Set(['request_failed', 'invalid_response', 'foreign_host'])

/** Given the failure of a token refresh: the host refused the refresh token, so only pairing again helps. */
export function isRefusedRefreshGrant(error: unknown): boolean {
  if (!(error instanceof RemoteRequestError) || NOT_ABOUT_TOKENS.has(error.code)) return false
  // The host itself never saw the token, which is still good.
  if (error.responseEvidence?.[AUTHORITY_HEADER] === 'parent') return false
  return error.status === 401 || error.status === 403 || error.code === 'invalid_grant'
}

/** Given the failure of a send: the thread's agent does not run, so the thread can be started again instead. */
export function isResumableSendError(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === NO_LIVE_SESSION_CODE
}

/** Given the failure of an answer: the agent has another one, or was stopped. Nothing is left to be answered. */
export function isAnswerTooLate(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === REQUEST_CLOSED_CODE
}

/** Given the failure of a change to a queued message: it was sent or removed meanwhile. */
export function isFollowUpGone(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === FOLLOW_UP_GONE_CODE
}

/** The host doesn't offer the procedure to its clients. An older one may do instead. */
export function isProcedureRefused(error: unknown): error is RemoteRequestError {
  return (
    error instanceof RemoteRequestError && error.status === 403 && error.code === 'git_procedure_not_allowed'
  )
}

/** The host doesn't know the procedure: it is older than this client. */
export function isProcedureUnknown(error: unknown): boolean {
  const isMissing = error instanceof RemoteRequestError && error.status === 404 && error.code === 'not_found'
  return isMissing || isProcedureRefused(error)
}
