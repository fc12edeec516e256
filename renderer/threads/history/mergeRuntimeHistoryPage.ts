/*
 * Adds a page of stored history to the store without repeating what is already there. A thread
 * without items takes the whole page; otherwise only the part before the first anchor item that
 * both share is put in front. Goals at the page's older edge are recorded first, because the merge
 * is given that set.
 */
import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { isTranscriptAnchorItem } from '../../runtime/history/runtimeItems.ts'
import { useAppStore } from '../../state/app/store.ts'
import { groupActivityItems } from '../../state/conversation/projection/groupActivityItems.ts'
import { normalizeRuntimeItem } from '../../state/conversation/items/normalizeRuntimeItem.ts'
import { settleInterruptedRuns } from './settleInterruptedRuns.ts'

/**
 * Merges the newest page of a thread's history with the items that live events have already added.
 * `provisional`: the page is from a cache and may be outdated.
 */
export function mergeRuntimeHistoryPage(
  threadId: string,
  records: readonly HostRuntimeItem[],
  nextCursor: number | null,
  provisional = false,
): void {
  const items = records.map(normalizeRuntimeItem)
  const { sparseControlIds } = getRuntimeHistoryState(threadId)
  // With a null cursor the page reaches the start of the history, so no goal in it is marked.
  if (nextCursor !== null) {
    const firstAnchor = items.findIndex(isTranscriptAnchorItem)
    for (const { id, type } of firstAnchor < 0 ? items : items.slice(0, firstAnchor)) {
      if (type === 'goal') sparseControlIds.add(id)
    }
  }

  const { runtimeItemIdsByThread, runtimeItemsByIdByThread, ...store } = useAppStore.getState()
  if (!runtimeItemIdsByThread[threadId]?.length) {
    store.hydrateThreadRuntimeItems(threadId, groupActivityItems(items))
  } else {
    const held = runtimeItemsByIdByThread[threadId] ?? {}
    // Goals can be held without their neighbours, so only an anchor shows where the two overlap.
    // If the page is `a1 a2 a3` and `a3` is held, `a1 a2` is prepended.
    const firstHeld = items.findIndex((item) => isTranscriptAnchorItem(item) && held[item.id])
    const older = firstHeld < 0 ? items : items.slice(0, firstHeld)
    store.prependThreadRuntimeItems(threadId, groupActivityItems(older, held), sparseControlIds)
  }
  if (!provisional) settleInterruptedRuns(threadId)
}
