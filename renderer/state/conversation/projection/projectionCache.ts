import { clearStructuralChangeLog } from '../items/lineage.ts'

export type ProjectionCache<T> = {
  get: (threadId: string, part?: string) => T | undefined
  set: (threadId: string, value: T, part?: string) => void
  forget: (threadId: string) => void
}

const caches: ProjectionCache<unknown>[] = []

/**
 * Remembers what was derived from each thread, and from parts of it. Whether an entry still holds is for its reader
 * to check. A full cache is emptied whole: entries are cheap to make again, and few threads are ever shown.
 */
export function createProjectionCache<T>(limit = 500): ProjectionCache<T> {
  const threads = new Map<string, Map<string, T>>()
  let size = 0
  const cache: ProjectionCache<T> = {
    get: (threadId, part = '') => threads.get(threadId)?.get(part),
    set: (threadId, value, part = '') => {
      if (size > limit) {
        threads.clear()
        size = 0
      }
      let parts = threads.get(threadId)
      if (!parts) threads.set(threadId, (parts = new Map()))
      if (!parts.has(part)) size++
      parts.set(part, value)
    },
    forget: (threadId) => {
      size -= threads.get(threadId)?.size ?? 0
      threads.delete(threadId)
    },
  }
  caches.push(cache as ProjectionCache<unknown>)
  return cache
}

/** After a thread's items were dropped or exchanged as a whole. */
export function forgetThreadRuntimeCaches(threadId: string): void {
  clearStructuralChangeLog(threadId)
  for (const cache of caches) cache.forget(threadId)
}
