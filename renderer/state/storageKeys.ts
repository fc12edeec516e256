/** Returns the current keys that start with `prefix`. The caller may remove entries while iterating. */
export function listStorageKeys(storage: Pick<Storage, 'key' | 'length'>, prefix: string): string[] {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index))
  return keys.filter((key) => key !== null && key.startsWith(prefix)) as string[]
}
