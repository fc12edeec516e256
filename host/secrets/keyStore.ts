/**
 * The system's store for keys that only this user may read. While it is locked, the system may ask the user
 * to unlock it. Calls then wait for the answer, which may never come.
 */
export type KeyStore = {
  /** Undefined if the key is missing, but also if the store is locked. */
  read(name: string): Promise<string | undefined>
  write(name: string, key: string): Promise<void>
}

const SERVICE = 'Quorvane'

/** Every call fails if no user is logged in to a desktop. */
export function systemKeyStore(): KeyStore {
  const entry = async (name: string) => new (await import('@napi-rs/keyring')).AsyncEntry(SERVICE, name)
  return {
    read: async (name) => (await (await entry(name)).getPassword()) ?? undefined,
    write: async (name, key) => (await entry(name)).setPassword(key),
  }
}
