import { isTranscriptAnchorItem } from '../../../runtime/history/runtimeItems.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

export type CompactionPlan = {
  /** Items before this index may be removed. */
  cutIndex: number
  /** The item that may still change, and therefore keeps more in memory than the budget allows. */
  pinnedLiveItemId: string | null
  currentGoalId: string | null
}

/**
 * Determines which old items of a thread can be removed from memory. Keeps the newest items that fit the
 * budget, and everything since the oldest item that is still needed. The first item that stays must be one to
 * which older pages can be joined when they are loaded again.
 */
export function planCompaction(
  itemsInOrder: readonly RuntimeItem[],
  options: {
    indexById: ReadonlyMap<string, number>
    isLive: (item: RuntimeItem, index: number) => boolean
    protectedIds: ReadonlySet<string>
    /** Items shown without the history around them. They don't count towards the budget. */
    sparseIds: ReadonlySet<string>
    sizeOf: (item: RuntimeItem) => number
    budgetBytes: number
  },
): CompactionPlan {
  const { indexById, isLive, protectedIds, sparseIds, sizeOf, budgetBytes } = options
  const newest = itemsInOrder.length - 1
  let oldestInBudget = itemsInOrder.length
  let oldestNeeded = itemsInOrder.length
  let oldestLiveId: string | null = null
  let currentGoalId: string | null = null
  let isBeforeHandoff = false
  let isBudgetSpent = false
  let total = 0

  for (let index = newest; index >= 0; index--) {
    const item = itemsInOrder[index]!
    if (item.type === 'provider_handoff') isBeforeHandoff = true
    if (item.type === 'goal' && !isBeforeHandoff) currentGoalId ??= item.id
    if (isLive(item, index)) {
      oldestLiveId = item.id
      oldestNeeded = index
    } else if (protectedIds.has(item.id)) {
      oldestNeeded = index
    }
    if (sparseIds.has(item.id) || isBudgetSpent) continue
    total += sizeOf(item)
    if (index === newest || total <= budgetBytes) oldestInBudget = index
    else isBudgetSpent = true
  }

  let cutIndex = Math.min(oldestInBudget, oldestNeeded)
  const pinnedLiveItemId = cutIndex < oldestInBudget ? oldestLiveId : null
  for (let index = newest; index >= cutIndex; index--) {
    const item = itemsInOrder[index]!
    const parentIndex = indexById.get(item.parentItemId ?? '') ?? index
    cutIndex = Math.min(cutIndex, parentIndex)
    if (index === cutIndex && index > 0 && !isTranscriptAnchorItem(item)) cutIndex--
  }
  return { cutIndex, pinnedLiveItemId, currentGoalId }
}
