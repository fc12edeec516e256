import { accessTokenKey } from './tokenSubject.ts'
import { encryptRecord, isVaultUsable, vault } from './vaultCipher.ts'
import { readVaultText } from './vaultTokens.ts'

/**
 * The access tokens that are in the vault, as far as this window has read or written them. Keyed by
 * connection key.
 */
const committed = new Map<string, string>()

/**
 * Remembers which access token the vault contains. Pass null if another window may have stored a different
 * one.
 */
export function rememberVaultAccessToken(connectionKey: string, token: string | null): void {
  if (token === null) committed.delete(connectionKey)
  else committed.set(connectionKey, token)
}

/**
 * Stores the token in the vault. Resolves with true once it is there, so that copies of it elsewhere can be
 * deleted.
 */
export async function storeVaultAccessToken(connectionKey: string, token: string): Promise<boolean> {
  if (committed.get(connectionKey) === token) return true
  if (!isVaultUsable()) return false
  try {
    const record = await encryptRecord(accessTokenKey(connectionKey), token)
    await vault.request('readwrite', 'write', (store) => store.put(record))
    committed.set(connectionKey, token)
    return true
  } catch {
    return false
  }
}

export async function readVaultAccessToken(connectionKey: string): Promise<string | undefined> {
  return committed.get(connectionKey) ?? (await readVaultText(accessTokenKey(connectionKey)))
}

/**
 * Deletes the access token of a host that was removed or no longer accepts this device. Failures are ignored,
 * since the token is useless then.
 */
export async function deleteVaultAccessToken(connectionKey: string): Promise<void> {
  committed.delete(connectionKey)
  if (!isVaultUsable()) return
  await vault
    .request('readwrite', 'write', (store) => store.delete(accessTokenKey(connectionKey)))
    .catch(() => undefined)
}
