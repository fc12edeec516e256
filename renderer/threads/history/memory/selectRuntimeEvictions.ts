import { estimateValueBytes } from '../../../runtime/history/estimateValueBytes.ts'
import { RUNTIME_MEMORY } from '../../limits.ts'
import type { ThreadRuntimeState } from '../../../state/conversation/items/types.ts'

/** The threads to evict from memory, taken from the front of `threadIds` until the rest fits the limits. */
export function selectRuntimeEvictions(state: ThreadRuntimeState, threadIds: Iterable<string>): string[] {
  const sizes = [...threadIds].map((threadId) => ({
    threadId,
    bytes: estimateThreadRuntimeBytes(state, threadId),
  }))
  let total = sizes.reduce((sum, { bytes }) => sum + bytes, 0)
  const evicted: string[] = []
  for (const { threadId, bytes } of sizes) {
    const isWithinLimits =
      sizes.length - evicted.length <= RUNTIME_MEMORY.maxThreads && total <= RUNTIME_MEMORY.maxBytes
    if (isWithinLimits) break
    evicted.push(threadId)
    total -= bytes
  }
  return evicted
}

/**
 * Adds up the sizes of the single items. The record that contains them is mutated in place, so a cached
 * estimate of it would be outdated.
 */
export function estimateThreadRuntimeBytes(state: ThreadRuntimeState, threadId: string): number {
  const items = Object.values(state.runtimeItemsByIdByThread[threadId] ?? {})
  const rest = [
    state.runtimeItemIdsByThread[threadId],
    state.runtimeCompletedTurnsByThread[threadId],
    state.runtimeContextByThread[threadId],
    state.runtimeBackgroundTasksByThread[threadId],
    state.runtimeOpenTurnByThread[threadId],
  ]
  return [...items, ...rest].reduce((sum: number, value) => sum + estimateValueBytes(value), 0)
}
