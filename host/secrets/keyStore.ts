/**
 * Where the system keeps what only this user may read. While it is locked, it may ask the user to unlock it, and answers
 * once that is done: perhaps never.
 */
export type KeyStore = {
  /** Nothing also when the store is locked: that is no proof that there is no such key. */
  read(name: string): Promise<string | undefined>
  write(name: string, key: string): Promise<void>
}

const SERVICE = 'Quorvane'

/** Everything of it fails where nobody has signed in to a desktop. */
export function systemKeyStore(): KeyStore {
  const entry = async (name: string) => new (await import('@napi-rs/keyring')).AsyncEntry(SERVICE, name)
  return {
    read: async (name) => (await (await entry(name)).getPassword()) ?? undefined,
    write: async (name, key) => (await entry(name)).setPassword(key),
  }
}
