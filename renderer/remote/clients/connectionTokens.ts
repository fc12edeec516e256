import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers, serversDocument } from '../servers/state.ts'
import { updateServerRecord } from '../servers/updateServerRecord.ts'
import { rememberVaultAccessToken } from '../vault/accessTokens.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import {
  forgetRefreshToken,
  refreshTokenForSubject,
  rememberConnectionRefreshToken,
  rememberRefreshToken,
} from '../vault/refreshTokens.ts'
import { runSubjectRestore, type TokenOwner, TokenVaultError } from '../vault/tokenOwner.ts'
import { connectionSubject, type TokenSubject } from '../vault/tokenSubject.ts'
import {
  awaitSubjectWrites,
  noteRefreshSlot,
  readVaultTokens,
  subjectNeedsRestore,
} from '../vault/vaultTokens.ts'

/**
 * Provides access to a paired host's tokens. The access token is part of the host's record, and the refresh
 * token is kept in memory.
 */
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

/** Puts the access token into the host's record in memory. The stored record never contains the token. */
function persistAccessToken(connectionKey: string, accessToken: string): void {
  updateServerRecord(connectionKey, (server) => ({ ...server, accessToken }))
}

/** Loads a host's tokens from the vault after a reload. Returns undefined if they are already loaded. */
export function restoreStoredCredentials(key: string): Promise<void> | undefined {
  const server = findRemoteServer(remoteServers.getState(), key)
  const subject = connectionSubject(key)
  if (!server || server.transport?.kind === 'environment') return undefined
  if (server.accessToken && !subjectNeedsRestore(subject)) return undefined

  return runSubjectRestore(subject, async () => {
    const { endpoint, accessToken: tokenBefore } = server
    const incarnation = connectionIncarnation.current(key)
    const isUnchanged = () => {
      const current = findRemoteServer(remoteServers.getState(), key)
      return (
        connectionIncarnation.isCurrent(key, incarnation) &&
        current?.endpoint === endpoint &&
        current.accessToken === tokenBefore
      )
    }
    await awaitSubjectWrites(subject)
    let stored = await readVaultTokens(subject, key)
    // Try once more, because a busy browser may only have been slow. Otherwise the host would stay
    // unreachable until the next attempt to connect.
    if (stored.status === 'failed') stored = await readVaultTokens(subject, key)
    if (!isUnchanged() || stored.status === 'unavailable') return
    if (stored.status === 'failed') throw new TokenVaultError()
    // If another window has paired the host at a different address, its tokens must not be sent to the old
    // one.
    const durable = serversDocument.durableServer(key)
    if (durable && durable.endpoint !== endpoint) throw new TokenVaultError()
    const { accessToken, refreshToken, refreshSlot } = stored
    noteRefreshSlot(subject, refreshSlot)
    if (refreshToken) rememberConnectionRefreshToken(key, refreshToken)
    if (!accessToken) return
    rememberVaultAccessToken(key, accessToken)
    serversDocument.acknowledgeBearer(key, accessToken)
    persistAccessToken(key, accessToken)
  })
}
