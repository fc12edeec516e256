import { TokenGrantSchema } from '../../contracts/records/hosts/tokenGrant.ts'
import type { HostRequests } from './core.ts'
import { readAnswer } from './readAnswer.ts'

export type RefreshedTokens = {
  accessToken: string
  accessTokenExpiresAt: string
  refreshToken?: string
  refreshTokenExpiresAt?: string
}

/** The access token alone means that someone else had refreshed it already. */
export type RefreshOutcome = RefreshedTokens | { accessToken: string }

/** How the owner of a client keeps its tokens. They are read anew for every request. */
export type TokenLifecycle = {
  accessToken?: () => string | null | undefined
  /** Without one, a refused access token ends the session. */
  refreshToken?: () => string | null | undefined
  onTokensRefreshed?: (tokens: RefreshedTokens) => Promise<void> | void
  /** Runs a refresh alone among everybody who shares the refresh token, other windows for instance. */
  runExclusive?: <T>(work: () => Promise<T>) => Promise<T>
  /** The host refused the token and no refresh helped; given the failure of the refresh, if there was one. */
  onUnauthorized?: (refreshFailure: unknown) => void
}

/** A refresh token may be good for one use only, so all clients of the window share one exchange of it. */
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
