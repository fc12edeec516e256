/** Where the system keeps what only this user may read. */
export type KeyStore = {
  /** Nothing also when the store is locked: that is no proof that there is no such key. */
  read(name: string): Promise<string | undefined>
  write(name: string, key: string): Promise<void>
}

const SERVICE = 'Quorvane'
/** A locked store may ask the user, who may be away. */
const LIMIT_MS = 10_000

/** Everything of it fails where nobody has signed in to a desktop. */
export function systemKeyStore(): KeyStore {
  const entry = async (name: string) => new (await import('@napi-rs/keyring')).AsyncEntry(SERVICE, name)
  const limit = () => AbortSignal.timeout(LIMIT_MS)
  return {
    read: async (name) => (await (await entry(name)).getPassword(limit())) ?? undefined,
    write: async (name, key) => (await entry(name)).setPassword(key, limit()),
  }
}
