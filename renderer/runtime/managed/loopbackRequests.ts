/*
 * Trades credentials with the window's own back end over HTTP: a pairing token for session tokens,
 * then an access token for a socket ticket. Both exchanges go through the same fetch helper, which
 * enforces the time limit and reports the status instead of throwing on a refusal. The exchanges
 * turn that status into errors, with separate classes for refused credentials so that a caller can
 * tell them from other failures.
 */
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { SCOPES } from '../../contracts/wire/scopes.ts'

/** The window has all permissions on its own back end. */
export const DESKTOP_PAIRING_SCOPES = SCOPES

export interface LoopbackRequestContext {
  fetchImpl: typeof fetch
  base: string
  timeoutMs: number
  signal: AbortSignal
}

export interface LoopbackTokens {
  accessToken: string
  /** Null removes the current refresh token; undefined keeps it. */
  refreshToken?: string | null
  accessTokenExpiresAt?: string
}

export class LoopbackRequestTimeoutError extends Error {
  override name = 'LoopbackRequestTimeoutError'
}
export class PairingCredentialRefusedError extends Error {
  override name = 'PairingCredentialRefusedError'
}
export class SocketTicketUnauthorizedError extends Error {
  override name = 'SocketTicketUnauthorizedError'
}

export async function exchangeLoopbackPairingToken(
  context: LoopbackRequestContext,
  pairingToken: string,
): Promise<LoopbackTokens> {
  const { ok, status, body } = await fetchWithLoopbackTimeout(context, '/oauth/token', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({
      grantType: 'pairing-token',
      credential: pairingToken,
      scopes: DESKTOP_PAIRING_SCOPES,
      client: { label: 'Quorvane desktop', deviceType: 'desktop' },
    }),
  })
  // Must come before the general check below, which would turn a refusal into a plain error.
  if (status === 401 || status === 403) {
    throw new PairingCredentialRefusedError(`Pairing exchange refused the credential (${status}).`)
  }
  if (!ok) throw new Error(`Pairing exchange failed (${status}).`)
  const accessToken = textOf(body, 'accessToken')
  if (!accessToken) throw new Error('Pairing exchange returned no access token.')
  // A missing or empty refresh token becomes null rather than undefined, so an old one is removed
  // instead of kept.
  return {
    accessToken,
    refreshToken: textOf(body, 'refreshToken') ?? null,
    accessTokenExpiresAt: textOf(body, 'expiresAt'),
  }
}

export async function mintLoopbackSocketTicket(
  context: LoopbackRequestContext,
  accessToken: string,
): Promise<string> {
  const { ok, status, body } = await fetchWithLoopbackTimeout(context, '/api/auth/websocket-ticket', {
    method: 'POST',
    headers: { authorization: `Bearer ${accessToken}` },
  })
  // Only 401 counts as a refused token here. A 403 ends in the plain error below, unlike in the
  // pairing exchange.
  if (status === 401) throw new SocketTicketUnauthorizedError('Ticket mint refused the access token.')
  if (!ok) throw new Error(`Ticket mint failed (${status}).`)
  const ticket = textOf(body, 'ticket')
  if (!ticket) throw new Error('Ticket mint returned no ticket.')
  return ticket
}

/**
 * Sends a request and reads the answer. The timeout includes reading the body, since a stalled body would
 * block every later attempt.
 */
export async function fetchWithLoopbackTimeout(
  { fetchImpl, base, timeoutMs, signal }: LoopbackRequestContext,
  path: string,
  init: RequestInit,
): Promise<{ ok: boolean; status: number; body?: unknown }> {
  const deadline = new AbortController()
  // A limit of 0 or less becomes 1 ms, so such a request still starts but times out almost at
  // once.
  const timer = setTimeout(() => deadline.abort(), Math.max(1, timeoutMs))
  try {
    const response = await fetchImpl(new URL(path, base), {
      ...init,
      signal: AbortSignal.any([signal, deadline.signal]),
      redirect: 'error',
    })
    const { ok, status } = response
    // The body of a failed answer isn't read, so the status gets through even if that body isn't
    // JSON.
    return ok ? { ok, status, body: await response.json() } : { ok, status }
  } catch (error) {
    // Only the deadline's own signal marks a timeout. An abort by the caller or a network error is
    // passed on unchanged.
    if (!deadline.signal.aborted) throw error
    throw new LoopbackRequestTimeoutError(`Loopback request exceeded ${timeoutMs} ms.`)
  } finally {
    clearTimeout(timer)
  }
}

/**
 * Treats a field that is missing, empty or not a string as undefined, as it does a body that isn't
 * a record.
 */
function textOf(body: unknown, name: string): string | undefined {
  const value = isRecord(body) ? body[name] : undefined
  return typeof value === 'string' && value !== '' ? value : undefined
}
