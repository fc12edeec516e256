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
 * Stores the tokens of a new pairing in the vault. If the page can't use the vault, for example over plain
 * HTTP, the tokens stay in memory, and the host has to be paired again after a reload. Resolves with false if
 * a newer pairing with the host has replaced this one.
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
 * Stores the host's record for all windows. If the browser blocks storage, the host is only available until
 * the page is reloaded. Resolves with false if a newer pairing with the host has replaced this one.
 */
export async function storePairingRecord(server: RemoteServer, isCurrent: () => boolean): Promise<boolean> {
  try {
    await serversDocument.commitPairing(server)
  } catch {
    if (isCurrent() && !isStorageForbidden()) throw new TokenVaultError()
  }
  return isCurrent()
}
