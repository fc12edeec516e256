import { TokenGrantSchema } from '../../contracts/records/hosts/tokenGrant.ts'
import type { HostRequests } from './core.ts'
import { readAnswer } from './readAnswer.ts'

export type RefreshedTokens = {
  accessToken: string
  accessTokenExpiresAt: string
  refreshToken?: string
  refreshTokenExpiresAt?: string
}

/** Contains only the access token if another client has already refreshed it. */
export type RefreshOutcome = RefreshedTokens | { accessToken: string }

/** Functions with which a client reads its current tokens before each request, and stores refreshed ones. */
export type TokenLifecycle = {
  accessToken?: () => string | null | undefined
  /**
   * Returns the refresh token. If there is none, the session ends as soon as the host rejects the access
   * token.
   */
  refreshToken?: () => string | null | undefined
  onTokensRefreshed?: (tokens: RefreshedTokens) => Promise<void> | void
  /** Prevents concurrent refreshes by all users of the same refresh token, including other windows. */
  runExclusive?: <T>(work: () => Promise<T>) => Promise<T>
  /**
   * Called when the host rejected the token and refreshing didn't help. Receives the error of the refresh, if
   * there was one.
   */
  onUnauthorized?: (refreshFailure: unknown) => void
}

/** All clients of the window share a single exchange, since a refresh token may only be valid once. */
const exchanges = new Map<string, Promise<RefreshedTokens>>()

export async function refreshTokensOnce(client: HostRequests): Promise<RefreshOutcome | null> {
  client.syncAccessToken()
  const refused = client.accessToken
  const lifecycle = client.tokenLifecycle
  const refresh = async (): Promise<RefreshOutcome | null> => {
    client.syncAccessToken()
    if (client.accessToken && client.accessToken !== refused) return { accessToken: client.accessToken }
    const refreshToken = lifecycle?.refreshToken?.()
    if (!refreshToken) return null
    const tokens = await sharedExchange(client, refreshToken)
    client.accessToken = tokens.accessToken
    await lifecycle?.onTokensRefreshed?.(tokens)
    return tokens
  }
  return lifecycle?.runExclusive ? lifecycle.runExclusive(refresh) : refresh()
}

function sharedExchange(client: HostRequests, refreshToken: string): Promise<RefreshedTokens> {
  const key = `${client.endpoint}\0${refreshToken}`
  const running = exchanges.get(key)
  if (running) return running
  const exchange = exchangeRefreshToken(client, refreshToken).finally(() => exchanges.delete(key))
  exchanges.set(key, exchange)
  return exchange
}

async function exchangeRefreshToken(client: HostRequests, refreshToken: string): Promise<RefreshedTokens> {
  const answer = await client.requestJson(
    '/oauth/token',
    { method: 'POST', body: { grantType: 'refresh_token', refreshToken } },
    { isTokenRefresh: true },
  )
  const grant = readAnswer(TokenGrantSchema, answer, 'token refresh')
  return {
    accessToken: grant.accessToken,
    accessTokenExpiresAt: grant.expiresAt,
    ...(grant.refreshToken && {
      refreshToken: grant.refreshToken,
      ...(grant.refreshTokenExpiresAt && { refreshTokenExpiresAt: grant.refreshTokenExpiresAt }),
    }),
  }
}
