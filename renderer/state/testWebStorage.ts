/** For tests: the browser's storage as windows share it. `beforeWrite` may throw, as a full storage does. */
export function createTestWebStorage(texts = new Map<string, string>(), beforeWrite?: (key: string) => void) {
  const storage: Storage = {
    get length() {
      return texts.size
    },
    key: (index) => [...texts.keys()][index] ?? null,
    getItem: (key) => texts.get(key) ?? null,
    setItem(key, text) {
      beforeWrite?.(key)
      texts.set(key, text)
    },
    removeItem: (key) => void texts.delete(key),
    clear: () => texts.clear(),
  }
  return storage
}
