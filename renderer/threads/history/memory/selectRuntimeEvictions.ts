import { estimateValueBytes } from '../../../runtime/history/estimateValueBytes.ts'
import { RUNTIME_MEMORY } from '../../limits.ts'
import type { ThreadRuntimeState } from '../../../state/conversation/items/types.ts'

/** The threads whose runtime should leave memory. They are taken from the front of the order until the rest fits. */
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

/** Adds up single items: the record that holds them changes in place, so an estimate of it would stay what it was. */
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
