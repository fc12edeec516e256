import { memoryWebStorage } from './persistence/memoryWebStorage.ts'

/** For tests: the browser's storage as windows share it. `beforeWrite` may throw, as a full storage does. */
export function createTestWebStorage(texts?: Map<string, string>, beforeWrite?: (key: string) => void) {
  const storage = memoryWebStorage(texts)
  const { setItem } = storage
  storage.setItem = (key, text) => {
    beforeWrite?.(key)
    setItem(key, text)
  }
  return storage
}
