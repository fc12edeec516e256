/*
 * Turns the error that ended a probe of an MCP server into one code, and reads the login scheme
 * from a challenge header. The cases overlap, so the first match wins: timeout, login, a program
 * that can't start, an unreadable answer, and a failed connection for the rest.
 */
import {
  ProtocolError,
  SdkError,
  SdkErrorCode,
  SdkHttpError,
  SseError,
  UnauthorizedError,
} from '@modelcontextprotocol/client'
import type {
  McpProbeErrorCode,
  McpProbeResult,
} from '../../renderer/contracts/records/extensions/mcpProbe.ts'

type AuthScheme = NonNullable<NonNullable<McpProbeResult['error']>['authScheme']>

/** How the server last asked for a login, if it did. */
export type AuthRecord = { status?: number; authScheme?: AuthScheme }

type Circumstances = {
  asked: AuthRecord
  hasTimedOut: boolean
  /**
   * The first error that the MCP client reported through `onerror`. It may say why the connection was closed.
   */
  firstError?: Error | undefined
}

export function classifyProbeFailure(
  failure: unknown,
  { asked, hasTimedOut, firstError }: Circumstances,
): { code: McpProbeErrorCode; authScheme?: AuthScheme } {
  // Comes first, so a probe that ran out of time is a timeout even if a login was asked for
  // before.
  if (hasTimedOut || isSdkError(failure, SdkErrorCode.RequestTimeout)) return { code: 'timeout' }
  if (asked.status !== undefined || isUnauthorized(failure))
    return { code: 'auth-required', authScheme: asked.authScheme ?? 'unknown' }
  if (isStartError(failure) || isStartError(firstError)) return { code: 'command-not-found' }
  const message = messageOf(failure)
  // A closed connection says little by itself, so the first reported error decides. If its text
  // doesn't match either, the code is `connection-failed`.
  const isUnreadable =
    failure instanceof SyntaxError ||
    failure instanceof ProtocolError ||
    /invalid|protocol version|does not support tools/i.test(message) ||
    (isSdkError(failure, SdkErrorCode.ConnectionClosed) &&
      /readbuffer|exceeded maximum size|invalid|parse|protocol|schema/i.test(messageOf(firstError)))
  return { code: isUnreadable ? 'protocol-error' : 'connection-failed' }
}

export function authSchemeOf(challenge: string | null): AuthScheme {
  if (challenge === null) return 'unknown'
  const text = challenge.toLowerCase()
  // Tested before the scheme, because `Bearer resource_metadata="…"` also starts with "bearer" but
  // must give `oauth`.
  if (/resource[_-]metadata=/.test(text)) return 'oauth'
  // Also finds a scheme later in a list: `Basic realm="a", Bearer` gives `bearer`.
  return text.startsWith('bearer') || text.includes(', bearer') ? 'bearer' : 'other'
}

function isUnauthorized(failure: unknown): boolean {
  if (failure instanceof UnauthorizedError) return true
  // Must be recognized here, because `classifyProbeFailure` would otherwise count any
  // ProtocolError as unreadable.
  if (failure instanceof ProtocolError)
    return /unauthori[sz]ed|authentication required/i.test(failure.message)
  if (failure instanceof SdkHttpError) return failure.status === 401
  return failure instanceof SseError && failure.code === 401
}

const isSdkError = (failure: unknown, code: SdkErrorCode) =>
  failure instanceof SdkError && failure.code === code

function isStartError(error: unknown): boolean {
  // `firstError` may be undefined, which can't be destructured.
  const { code } = (error ?? {}) as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'EACCES' || code === 'EPERM'
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : '')
