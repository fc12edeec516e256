import { readStructuralChange } from '../runtime/lineage.ts'
import type { ThreadRuntimeState } from '../runtime/types.ts'

/** What a projection was made from. */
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

/** Agents work at the end of a thread. Changes further up than this are treated as if anything may have changed. */
const TAIL_WINDOW = 2048

/** The position from which on a projection must be made anew; 0 when nothing is known about the change. */
export function firstChangedIndex(threadId: string, before: SeenItems | undefined, now: SeenItems): number {
  if (!before) return 0
  if (isSameSeen(before, now)) return now.ids.length
  const touchedIds = readStructuralChange(threadId, now.version)?.touchedIds
  if (before.version !== now.version - 1 || !touchedIds || touchedIds.size > TAIL_WINDOW) return 0

  let first = now.ids.length
  let missing = touchedIds.size
  const end = Math.max(0, now.ids.length - TAIL_WINDOW)
  for (let index = now.ids.length - 1; index >= end && missing > 0; index--) {
    if (!touchedIds.has(now.ids[index]!)) continue
    first = index
    missing--
  }
  const isSamePrefix = first === 0 || before.ids[first - 1] === now.ids[first - 1]
  return missing === 0 && isSamePrefix ? first : 0
}
