import { accessTokenKey } from './tokenSubject.ts'
import { encryptRecord, isVaultUsable, vault } from './vaultCipher.ts'
import { readVaultText } from './vaultTokens.ts'

/** By connection key: what this window knows to be in the vault. */
const committed = new Map<string, string>()

/** Null after somebody else may have written another one. */
export function rememberVaultAccessToken(connectionKey: string, token: string | null): void {
  if (token === null) committed.delete(connectionKey)
  else committed.set(connectionKey, token)
}

/** Answers whether the token is in the vault: only then may other copies of it go. */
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

/** When a host is removed. A token that stays behind is of no use without the host's record. */
export async function deleteVaultAccessToken(connectionKey: string): Promise<void> {
  committed.delete(connectionKey)
  if (!isVaultUsable()) return
  await vault
    .request('readwrite', 'write', (store) => store.delete(accessTokenKey(connectionKey)))
    .catch(() => undefined)
}
