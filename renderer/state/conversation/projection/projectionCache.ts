import { clearStructuralChangeLog } from '../items/lineage.ts'

export type ProjectionCache<T> = {
  get: (threadId: string, part?: string) => T | undefined
  set: (threadId: string, value: T, part?: string) => void
  forget: (threadId: string) => void
}

const caches: ProjectionCache<unknown>[] = []

/**
 * Caches what was derived from each thread, or from parts of it. Readers have to check whether an entry is
 * still valid. A full cache is cleared completely: entries are cheap to recreate, and few threads are shown
 * at a time.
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

/**
 * Drops everything that was derived from a thread's items. Call after they were dropped or replaced as a
 * whole.
 */
export function forgetThreadRuntimeCaches(threadId: string): void {
  clearStructuralChangeLog(threadId)
  for (const cache of caches) cache.forget(threadId)
}
