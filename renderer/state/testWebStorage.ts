import { memoryWebStorage } from './persistence/memoryWebStorage.ts'

/** For tests: a Storage that several windows can share. `beforeWrite` may throw, like a full storage. */
export function createTestWebStorage(texts?: Map<string, string>, beforeWrite?: (key: string) => void) {
  const storage = memoryWebStorage(texts)
  const { setItem } = storage
  storage.setItem = (key, text) => {
    beforeWrite?.(key)
    setItem(key, text)
  }
  return storage
}
