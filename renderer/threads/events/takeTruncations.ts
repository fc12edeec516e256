import type { RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import { invalidateRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { RemoteTurnsPaging } from '../../runtime/history/viewedThreads.ts'

/**
 * Handles reports that the user went back to an earlier point of a conversation. Forgets the position for
 * reading older pages, because it is no longer valid. Returns the batches without those reports that the
 * thread's loaded history already includes (`isKnown`). `unloaded` contains the threads to read again,
 * because the point isn't among their loaded items.
 */
export function takeTruncations(
  batches: readonly RuntimeEventBatch[],
  isKnown: (threadId: string) => boolean,
  isLoaded: (threadId: string, itemId: string) => boolean,
): { batches: readonly RuntimeEventBatch[]; unloaded: Set<string> } {
  const unloaded = new Set<string>()
  const hasTruncation = batches.some(({ events }) => events.some(({ type }) => type === 'runtime.truncated'))
  if (!hasTruncation) return { batches, unloaded }
  const taken = batches.map(({ threadId, events }) => ({
    threadId,
    events: events.filter((event) => {
      if (event.type !== 'runtime.truncated') return true
      if (isKnown(threadId)) return false
      invalidateRuntimeHistoryState(threadId)
      RemoteTurnsPaging.forget(threadId)
      if (!isLoaded(threadId, event.itemId)) unloaded.add(threadId)
      return true
    }),
  }))
  return { batches: taken.filter(({ events }) => events.length > 0), unloaded }
}
