import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers, serversDocument } from '../servers/state.ts'
import { updateServerRecord } from '../servers/updateServerRecord.ts'
import { rememberVaultAccessToken } from '../vault/accessTokens.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { forgetRefreshToken, refreshTokenForSubject, rememberRefreshToken } from '../vault/refreshTokens.ts'
import type { TokenOwner } from '../vault/tokenOwner.ts'
import { connectionSubject, type TokenSubject } from '../vault/tokenSubject.ts'

/** The tokens of one pairing of a host, kept in its record and in memory. */
export function connectionTokenOwner(
  key: string,
  endpoint: string,
  incarnation: number,
  subject: TokenSubject = connectionSubject(key),
): TokenOwner {
  const storedServer = () => {
    const server = findRemoteServer(remoteServers.getState(), key)
    return server?.endpoint === endpoint ? server : undefined
  }
  return {
    subject,
    bearerConnectionKey: key,
    isCurrent: () => connectionIncarnation.isCurrent(key, incarnation) && storedServer() !== undefined,
    canAdopt: () => serversDocument.durableServer(key)?.endpoint === endpoint,
    current: () => ({
      accessToken: storedServer()?.accessToken || undefined,
      refreshToken: refreshTokenForSubject(subject),
    }),
    apply({ accessToken, refreshToken }, isDurable) {
      if (refreshToken) rememberRefreshToken(subject, refreshToken)
      else forgetRefreshToken(subject)
      if (!accessToken) return
      if (isDurable) rememberVaultAccessToken(key, accessToken)
      serversDocument.acknowledgeBearer(key, accessToken)
      persistAccessToken(key, accessToken)
    },
  }
}

/** Into the record in memory only: what is stored of it has no token. */
export function persistAccessToken(connectionKey: string, accessToken: string): void {
  updateServerRecord(connectionKey, (server) => ({ ...server, accessToken }))
}
