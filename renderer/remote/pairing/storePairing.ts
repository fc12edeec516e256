import { serversDocument } from '../servers/state.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import type { RemoteServer } from '../servers/types.ts'
import { rememberVaultAccessToken } from '../vault/accessTokens.ts'
import { forgetRefreshToken, rememberConnectionRefreshToken } from '../vault/refreshTokens.ts'
import { TokenVaultError } from '../vault/tokenOwner.ts'
import { connectionSubject } from '../vault/tokenSubject.ts'
import { isStorageForbidden } from '../vault/vaultCipher.ts'
import { commitVaultTokens, readRefreshSlot } from '../vault/vaultTokens.ts'

/**
 * Puts a new pairing's tokens into the vault. Where a page can't have one, over plain HTTP for instance, they stay in
 * memory, and the host has to be paired again after a reload. False when a newer pairing of the host has taken over.
 */
export async function storePairingTokens(
  { accessToken, ...server }: RemoteServer,
  refreshToken: string | undefined,
  isCurrent: () => boolean,
): Promise<boolean> {
  const key = remoteServerConnectionKey(server)
  const subject = connectionSubject(key)
  const slot = await readRefreshSlot(subject)
  if (!isCurrent()) return false
  if (slot.status === 'failed') throw new TokenVaultError()
  const result = await commitVaultTokens({
    subject,
    expected: slot.status === 'ok' ? slot.refreshSlot : null,
    refreshToken,
    bearer: { connectionKey: key, accessToken },
    isCurrent,
    supersedePendingWrites: true,
  })
  if (!isCurrent()) return false
  if (result !== 'committed' && result !== 'unavailable') throw new TokenVaultError()
  if (result === 'committed') rememberVaultAccessToken(key, accessToken)
  if (refreshToken) rememberConnectionRefreshToken(key, refreshToken)
  else forgetRefreshToken(subject)
  return true
}

/**
 * Writes the record for all windows. A browser that forbids storage keeps nothing, and the host is there until a reload.
 * False when a newer pairing of the host has taken over.
 */
export async function storePairingRecord(server: RemoteServer, isCurrent: () => boolean): Promise<boolean> {
  try {
    await serversDocument.commitPairing(server)
  } catch {
    if (isCurrent() && !isStorageForbidden()) throw new TokenVaultError()
  }
  return isCurrent()
}
