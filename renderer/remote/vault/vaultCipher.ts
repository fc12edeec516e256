import { TokenVault, type VaultRecord } from './tokenVault.ts'

/*
 * Tokens lie encrypted in the vault. The key is made once in each browser profile and can't be taken out of it, so a
 * copy of the database is worth nothing elsewhere.
 */

let keyInUse: Promise<CryptoKey> | undefined

export const vault = new TokenVault(() => (keyInUse = undefined))

/** A browser that forbids storage throws here, or has nothing. Its database fails only later, with what was to be kept. */
export function isStorageForbidden(): boolean {
  try {
    return globalThis.localStorage === null
  } catch {
    return true
  }
}

/**
 * Pages over plain HTTP have no cryptography, and some browsers no database, or forbid all storage: tokens then live in
 * memory alone.
 */
export function isVaultUsable(): boolean {
  if (isStorageForbidden() || !globalThis.indexedDB) return false
  return typeof crypto !== 'undefined' && crypto.subtle !== undefined
}

export const VAULT_KEY_RECORD = 'cryptoKey'
const hasKey = (record: VaultRecord | undefined) => record?.cryptoKey !== undefined

/** The profile's key, made now if there is none. */
export async function vaultCryptoKey(isCurrent?: () => boolean): Promise<CryptoKey> {
  const stored = await vault.request('readonly', 'read', (store) => store.get(VAULT_KEY_RECORD), isCurrent)
  const known = (stored as VaultRecord | undefined)?.cryptoKey
  if (known) return known
  const cryptoKey = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
  // Another window may have stored its own meanwhile: then that one counts.
  const inserted = await vault.insertUnlessPresent({ key: VAULT_KEY_RECORD, cryptoKey }, hasKey, isCurrent)
  if (!inserted.cryptoKey) throw new Error('Unable to read the token vault.')
  return inserted.cryptoKey
}

export async function encryptRecord(key: string, text: string): Promise<VaultRecord & EncryptedText> {
  const cryptoKey = await usedKey()
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, cryptoKey, new TextEncoder().encode(text))
  return { key, iv, data }
}

export type EncryptedText = Required<Pick<VaultRecord, 'iv' | 'data'>>

export async function decryptRecord({ iv, data }: EncryptedText): Promise<string> {
  const running = usedKey()
  const text = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, await running, data)
  if (keyInUse !== running) throw new Error('Unable to read the token vault.')
  return new TextDecoder().decode(text)
}

export function isEncrypted(record: VaultRecord | undefined): record is VaultRecord & EncryptedText {
  return record?.iv !== undefined && record.data !== undefined
}

function usedKey(): Promise<CryptoKey> {
  if (keyInUse) return keyInUse
  const key = vaultCryptoKey()
  keyInUse = key
  key.catch(() => {
    if (keyInUse === key) keyInUse = undefined
  })
  return key
}
