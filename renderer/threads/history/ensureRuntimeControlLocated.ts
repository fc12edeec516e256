/*
 * Walks back through the host's history until it meets the agent's goal, and then moves the goal
 * to that place among the loaded items. Each thread has one search at a time, which callers share
 * as long as the history generation is the same. The search works on the shared history state and
 * the store, both of which can change during a read, so it checks after each page whether its
 * result would still apply. While it runs, compaction is suspended.
 */
import {
  getRuntimeHistoryState,
  type HistoryGeneration,
  type RuntimeHistoryState,
} from '../../runtime/history/runtimeHistoryState.ts'
import { noteObsoleteGoalItem, runtimeItemKey } from '../../runtime/history/runtimeItems.ts'
import { readRuntimeHistoryPage } from '../../runtime/history/readRuntimeHistoryPage.ts'
import { useAppStore } from '../../state/app/store.ts'
import { OLDER_PAGE } from '../limits.ts'
import { suspendCompaction } from './memory/compactionStates.ts'
import { checkHistoryCursor } from './fetchOlderHistoryPage.ts'
import { startThreadLoad, type ThreadLoad } from './historyLoads.ts'
import { historyIdentity } from './paging.ts'
import { reportHistoryFailure } from './reportHistoryFailure.ts'
import { watchNewestItem } from './watchNewestItem.ts'

/**
 * After this many pages the search waits for a timer, so that a long history doesn't keep other
 * work from running.
 */
const PAGES_BETWEEN_PAUSES = 16

const locations = new Map<string, ThreadLoad>()
const generations = new WeakMap<ThreadLoad, HistoryGeneration>()

/**
 * Finds the position of the agent's current goal in the conversation by reading older pages of the history.
 * This is needed because snapshots contain the goal without its position. Resolves false if the position
 * can't be found now.
 */
export async function ensureRuntimeControlLocated(threadId: string): Promise<boolean> {
  const history = getRuntimeHistoryState(threadId)
  if (!history.unlocatedControl) return true
  const running = locations.get(threadId)
  if (running && !running.abort.signal.aborted) {
    // Joins a search only if it began with the same generation. An older one would look through a
    // history that no longer applies, so it is aborted and replaced.
    if (generations.get(running) === history.generation) return running.promise
    running.abort.abort()
  }
  const location = startThreadLoad(locations, threadId, (abort) => locateReporting(threadId, history, abort))
  // Relies on `startThreadLoad` having entered the load into `locations` before it returned.
  generations.set(locations.get(threadId)!, history.generation)
  return location
}

async function locateReporting(
  threadId: string,
  history: RuntimeHistoryState,
  abort: AbortController,
): Promise<boolean> {
  const resumeCompaction = suspendCompaction(threadId)
  const stopWatching = watchNewestItem(threadId, () => abort.abort())
  try {
    return await locateControl(threadId, history, abort.signal)
  } catch (error) {
    // An aborted search isn't a failure worth reporting. Either way the caller gets false.
    if (!abort.signal.aborted) reportHistoryFailure(error)
    return false
  } finally {
    stopWatching()
    resumeCompaction()
  }
}

async function locateControl(
  threadId: string,
  history: RuntimeHistoryState,
  signal: AbortSignal,
): Promise<boolean> {
  const control = history.unlocatedControl
  if (!control) return true
  const isSameHistory = historyIdentity(threadId)
  // Compares the control by identity, so the search also stops if another goal has taken its place
  // or it has been located already.
  const isCurrent = () => !signal.aborted && isSameHistory() && history.unlocatedControl === control
  const idsByKey = loadedIdsByKey(threadId, control.id)
  let beforeItemId = control.beforeItemId
  let position = control.cursor

  for (let pages = 1; isCurrent(); pages++) {
    const page = await readRuntimeHistoryPage({ threadId, beforePosition: position, ...OLDER_PAGE, signal })
    if (!page || !isCurrent()) return false
    checkHistoryCursor(page.nextCursor, position)
    // Goes from newest to oldest and remembers the last loaded item it passed. If a page holds P,
    // goal, Q, X and only X is loaded, X is remembered, Q changes nothing, and the goal is placed
    // before X.
    for (const { id } of page.items.toReversed()) {
      if (id === control.id) return placeControl(threadId, history, beforeItemId)
      beforeItemId = idsByKey.get(id) ?? beforeItemId
    }
    // The start of the history is reached without finding the goal. `unlocatedControl` stays set,
    // so a later call searches again.
    if (page.nextCursor === null) return false
    position = page.nextCursor
    if (pages % PAGES_BETWEEN_PAUSES === 0) await new Promise((resolve) => setTimeout(resolve, 0))
  }
  return false
}

function placeControl(threadId: string, history: RuntimeHistoryState, beforeItemId: string): boolean {
  const { runtimeItemIdsByThread, moveThreadRuntimeItemBefore } = useAppStore.getState()
  const ids = runtimeItemIdsByThread[threadId] ?? []
  const controlId = history.unlocatedControl!.id
  // Either item may have left the store during the search. Checking before any change keeps the
  // goal marked as unlocated in that case.
  if (!ids.includes(controlId) || !ids.includes(beforeItemId)) return false
  history.unlocatedControl = null
  // If the agent's goal now stands right before the oldest loaded item, items that aren't loaded may belong
  // between the two. So keep the goal marked as an item whose surroundings aren't loaded.
  const oldest = ids.find((id) => id !== controlId && !history.sparseControlIds.has(id))
  // With X and Y loaded, a goal before Y has loaded neighbours on both sides and loses the mark.
  // Before X it keeps it.
  if (beforeItemId !== oldest) history.sparseControlIds.delete(controlId)
  moveThreadRuntimeItemBefore(threadId, controlId, beforeItemId)
  // Reads the store again, because `ids` still has the order from before the move.
  const moved = useAppStore.getState()
  noteObsoleteGoalItem(
    history,
    moved.runtimeItemIdsByThread[threadId] ?? [],
    moved.runtimeItemsByIdByThread[threadId] ?? {},
  )
  return true
}

/** Maps the host's ids of the loaded items to their ids in the store. */
function loadedIdsByKey(threadId: string, controlId: string): Map<string, string> {
  const items = Object.values(useAppStore.getState().runtimeItemsByIdByThread[threadId] ?? {})
  return new Map(items.filter(({ id }) => id !== controlId).map((item) => [runtimeItemKey(item), item.id]))
}
