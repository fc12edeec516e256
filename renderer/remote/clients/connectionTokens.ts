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
function persistAccessToken(connectionKey: string, accessToken: string): void {
  updateServerRecord(connectionKey, (server) => ({ ...server, accessToken }))
}

/** Takes a host's tokens out of the vault after a reload. Nothing when it has them already. */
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
    // A browser that has much to do is only slow, and the host would stay out of reach until the next attempt.
    if (stored.status === 'failed') stored = await readVaultTokens(subject, key)
    if (!isUnchanged() || stored.status === 'unavailable') return
    if (stored.status === 'failed') throw new TokenVaultError()
    // Another window paired the host at another address: its tokens must not go to this one.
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
