import { estimateValueBytes } from '../../../runtime/history/estimateValueBytes.ts'
import { getRuntimeHistoryState } from '../../../runtime/history/runtimeHistoryState.ts'
import { noteObsoleteGoalItem } from '../../../runtime/history/runtimeItems.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { AppState } from '../../../state/app/types.ts'
import { COMPACTION, PAGED_ITEMS_BUDGET_BYTES, TAIL_BUDGET_BYTES } from '../../limits.ts'
import { latestPlanItemIds } from '../../../state/conversation/projection/planDock.ts'
import { forgetThreadRuntimeCaches } from '../../../state/conversation/projection/projectionCache.ts'
import { compactionStateOf, forgetCompactionState, type CompactionState } from './compactionStates.ts'
import { isRuntimeItemLive, liveItemContext } from './isRuntimeItemLive.ts'
import { planCompaction } from './planCompaction.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

/*
 * Removes old items from memory, because threads that run for hours collect many. They are read from the host
 * again when the user scrolls back.
 */

const scheduled = new Set<string>()
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Removes old items from memory after a short delay, if the threads exceed their budget. Call when items of
 * the threads have changed.
 */
export function scheduleRuntimeWindowCompaction(threadIds: Iterable<string>): void {
  for (const threadId of threadIds) scheduled.add(threadId)
  if (scheduled.size === 0) return
  timer ??= setTimeout(() => {
    timer = undefined
    const due = [...scheduled]
    scheduled.clear()
    compactThreadRuntimeWindow(due)
  }, COMPACTION.delayMs)
}

export function compactThreadRuntimeWindow(threadIds: Iterable<string>): void {
  for (const threadId of new Set(threadIds)) compactThread(useAppStore.getState(), threadId)
}

function compactThread(state: AppState, threadId: string): void {
  const ids = state.runtimeItemIdsByThread[threadId]
  if (!ids) return forgetCompactionState(threadId)
  const compaction = compactionStateOf(threadId)
  if (compaction.paging > 0) return
  const itemsById = state.runtimeItemsByIdByThread[threadId] ?? {}
  const isRecent = Date.now() - compaction.lastPassAtMs < COMPACTION.minIntervalMs
  const hasFewNewItems = ids.length - compaction.measuredCount < COMPACTION.newItems
  if (isRecent && hasFewNewItems && !compaction.pinnedLiveItemId) return

  const indexById = new Map(ids.map((id, index) => [id, index]))
  const context = liveItemContext(state, threadId, indexById)
  const isLive = (item: RuntimeItem, index: number) => isRuntimeItemLive(item, index, context)
  if (isRecent && hasFewNewItems) {
    const pinnedId = compaction.pinnedLiveItemId!
    const pinned = itemsById[pinnedId]
    if (pinned && isLive(pinned, indexById.get(pinnedId)!)) return
  }

  compaction.lastPassAtMs = Date.now()
  const history = getRuntimeHistoryState(threadId)
  noteObsoleteGoalItem(history, ids, itemsById)
  const planIds = latestPlanItemIds(ids, itemsById)
  const protectedIds = refreshPagedItems(compaction, ids, itemsById)
  if (history.scan?.boundaryItemId) protectedIds.add(history.scan.boundaryItemId)
  const plan = planCompaction(
    ids.map((id) => itemsById[id]!),
    {
      indexById,
      isLive,
      protectedIds,
      sparseIds: history.sparseControlIds,
      sizeOf: estimateValueBytes,
      budgetBytes: TAIL_BUDGET_BYTES,
    },
  )
  compaction.pinnedLiveItemId = plan.pinnedLiveItemId
  compaction.measuredCount = ids.length

  const old = ids.slice(0, plan.cutIndex)
  const spared = new Set(old.filter((id) => id === plan.currentGoalId || planIds.has(id)))
  const removed = old.filter((id) => !spared.has(id))
  if (removed.length === 0) return
  const hasRemovedHistory = removed.some((id) => !history.sparseControlIds.has(id))
  const keptSparse = [...history.sparseControlIds].filter((id) => indexById.get(id)! >= plan.cutIndex)
  history.sparseControlIds = new Set([...spared, ...keptSparse])
  useAppStore.getState().trimThreadRuntimeItems(threadId, 0, plan.cutIndex, spared)
  forgetThreadRuntimeCaches(threadId)
  compaction.measuredCount -= removed.length
  if (hasRemovedHistory) {
    // The cursor must be a number, because there are older pages now. Its value doesn't matter: with
    // `needsRebase`, the next read first finds out where the loaded part begins.
    history.cursor ??= ids.length
    history.needsRebase = true
    history.scan = null
  }
}

/**
 * Returns the newest of the items that the user loaded by scrolling back, as many as fit a separate memory
 * budget. They stay in memory longer than others.
 */
function refreshPagedItems(
  { pagedProtectedSizes: sizes }: CompactionState,
  ids: readonly string[],
  itemsById: Readonly<Record<string, RuntimeItem>>,
): Set<string> {
  const kept = new Set<string>()
  if (sizes.size === 0) return kept
  let total = 0
  for (let index = ids.length - 1; index >= 0; index--) {
    const id = ids[index]!
    if (!sizes.has(id)) continue
    const bytes = estimateValueBytes(itemsById[id])
    total += bytes
    if (total > PAGED_ITEMS_BUDGET_BYTES) break
    sizes.set(id, bytes)
    kept.add(id)
  }
  for (const id of sizes.keys()) if (!kept.has(id)) sizes.delete(id)
  return kept
}
