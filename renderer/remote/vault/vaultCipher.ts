import { TokenVault, type VaultRecord } from './tokenVault.ts'

/*
 * Encrypts the tokens in the vault. Each browser profile creates its own key, which can't be exported, so a
 * copy of the database is useless elsewhere.
 */

let keyInUse: Promise<CryptoKey> | undefined

export const vault = new TokenVault(() => (keyInUse = undefined))

/**
 * Whether the browser blocks storage. `localStorage` shows that immediately, because it throws or is null.
 * The database would only fail later, when something has to be stored.
 */
export function isStorageForbidden(): boolean {
  try {
    return globalThis.localStorage === null
  } catch {
    return true
  }
}

/**
 * Whether tokens can be stored. Pages over plain HTTP have no cryptography, and some browsers have no
 * database or block all storage. Tokens are then only kept in memory.
 */
export function isVaultUsable(): boolean {
  if (isStorageForbidden() || !globalThis.indexedDB) return false
  return typeof crypto !== 'undefined' && crypto.subtle !== undefined
}

export const VAULT_KEY_RECORD = 'cryptoKey'
const hasKey = (record: VaultRecord | undefined) => record?.cryptoKey !== undefined

/** Returns the key that encrypts the tokens in this browser profile, creating it if necessary. */
export async function vaultCryptoKey(isCurrent?: () => boolean): Promise<CryptoKey> {
  const stored = await vault.request('readonly', 'read', (store) => store.get(VAULT_KEY_RECORD), isCurrent)
  const known = (stored as VaultRecord | undefined)?.cryptoKey
  if (known) return known
  const cryptoKey = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
  // If another window has stored a key in the meantime, that one is used.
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
