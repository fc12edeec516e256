import { readStructuralChange } from '../items/lineage.ts'
import type { ThreadRuntimeState } from '../items/types.ts'

/** The version of a thread's items from which cached data was derived. */
export type SeenItems = { ids: readonly string[]; version: number }

const noIds: readonly string[] = []

export function seenItems(
  state: Pick<ThreadRuntimeState, 'runtimeItemIdsByThread' | 'runtimeStructuralVersionByThread'>,
  threadId: string,
): SeenItems {
  return {
    ids: state.runtimeItemIdsByThread[threadId] ?? noIds,
    version: state.runtimeStructuralVersionByThread[threadId] ?? 0,
  }
}

export function isSameSeen(a: SeenItems | undefined, b: SeenItems): boolean {
  return a?.ids === b.ids && a.version === b.version
}

/**
 * Returns the position of the first item that has changed. Data derived from the items must be rebuilt from
 * there. 0 if the change is unknown.
 */
export function firstChangedIndex(threadId: string, before: SeenItems | undefined, now: SeenItems): number {
  if (!before) return 0
  if (isSameSeen(before, now)) return now.ids.length
  const touchedIds = readStructuralChange(threadId, now.version)?.touchedIds
  if (before.version !== now.version - 1 || !touchedIds) return 0

  // Search from the end, where agents add and change items.
  let first = now.ids.length
  for (let missing = touchedIds.size; missing > 0; first--) {
    if (first === 0) return 0
    if (touchedIds.has(now.ids[first - 1]!)) missing--
  }
  const isSamePrefix = first === 0 || before.ids[first - 1] === now.ids[first - 1]
  return isSamePrefix ? first : 0
}
