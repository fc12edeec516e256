/** The keys under a prefix, as they are now: the caller may remove them while it goes through the list. */
export function listStorageKeys(storage: Pick<Storage, 'key' | 'length'>, prefix: string): string[] {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index))
  return keys.filter((key) => key !== null && key.startsWith(prefix)) as string[]
}
