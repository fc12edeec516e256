import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { readRuntimeHistoryPage } from '../../runtime/history/readRuntimeHistoryPage.ts'
import type { RuntimeItemsPage } from '../../runtime/history/readViewedThreadHistoryPage.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { noteObsoleteGoalItem } from '../../runtime/history/runtimeItems.ts'
import { useAppStore } from '../../state/app/store.ts'
import { OLDER_PAGE } from '../limits.ts'
import { ports, type OlderHistoryPage } from '../ports.ts'
import { groupActivityItems } from '../../state/conversation/projection/groupActivityItems.ts'
import { compactionStateOf, suspendCompaction } from './memory/compactionStates.ts'
import { scheduleRuntimeWindowCompaction } from './memory/compactThreadRuntimeWindow.ts'
import { normalizeRuntimeItem } from '../../state/conversation/items/normalizeRuntimeItem.ts'
import { ensureRuntimeControlLocated } from './ensureRuntimeControlLocated.ts'
import { fetchOlderHistoryPage, type ReadHistoryPage } from './fetchOlderHistoryPage.ts'
import { isHistoryHydrated, startThreadLoad, type ThreadLoad } from './historyLoads.ts'
import { historyIdentity, olderHistoryCursor } from './paging.ts'
import { reportHistoryFailure } from './reportHistoryFailure.ts'
import { settleInterruptedRuns } from './settleInterruptedRuns.ts'
import { failLostMessages, unconfirmedMessages } from './unconfirmedMessages.ts'
import { watchNewestItem } from './watchNewestItem.ts'

const loads = new Map<string, ThreadLoad>()

/** Resolves true if there are new items to see, false if no more are available now. */
export async function loadOlderRuntimeHistory(threadId: string): Promise<boolean> {
  if (!(await ensureRuntimeControlLocated(threadId))) return false
  // The times of older turns are optional, so don't wait for them.
  ignoreFailure(ports.loadOlderTurns(threadId))
  if (olderHistoryCursor(threadId) == null) return false
  const running = loads.get(threadId)
  if (running && !running.abort.signal.aborted) return running.promise
  return startThreadLoad(loads, threadId, (abort) => loadOlder(threadId, abort))
}

function historyPageReader(threadId: string, signal: AbortSignal): ReadHistoryPage {
  return (beforePosition) =>
    readRuntimeHistoryPage({
      threadId,
      ...(beforePosition !== undefined && { beforePosition }),
      ...OLDER_PAGE,
      signal,
    })
}

async function loadOlder(threadId: string, abort: AbortController): Promise<boolean> {
  const { signal } = abort
  const isSameHistory = historyIdentity(threadId)
  const isCurrent = () => !signal.aborted && isHistoryHydrated(threadId) && isSameHistory()
  const keepForReload = (page: OlderHistoryPage) => {
    // If this fails, the next start only shows fewer items at first.
    ignoreFailure(ports.browserThreadSnapshots?.storeOlderPage(threadId, page, isCurrent))
  }
  const resumeCompaction = suspendCompaction(threadId)
  const stopWatching = watchNewestItem(threadId, () => abort.abort())
  try {
    while (isCurrent()) {
      const result = await fetchOlderHistoryPage(
        threadId,
        historyPageReader(threadId, signal),
        isCurrent,
        isBrowserHost() ? keepForReload : undefined,
      )
      if (!isCurrent() || result.kind === 'unavailable') return false
      if (result.kind === 'page') {
        if (installOlderPage(threadId, result.page)) return true
        if (result.page.nextCursor === null) return false
      }
      // Yield, so that a long search doesn't block rendering.
      await new Promise((resolve) => setTimeout(resolve, 0))
    }
    return false
  } catch (error) {
    if (isCurrent()) reportHistoryFailure(error)
    return false
  } finally {
    stopWatching()
    resumeCompaction()
  }
}

/**
 * Returns whether the page added visible items. Goals and plans don't count, because they are
 * shown elsewhere.
 */
function installOlderPage(threadId: string, { items: records, nextCursor }: RuntimeItemsPage): boolean {
  const later = useAppStore.getState().runtimeItemsByIdByThread[threadId]
  const items = groupActivityItems(records.map(normalizeRuntimeItem), later)
  // If the page contains messages of which this window has its own copies, remove these copies. They are at
  // the end of the conversation, while the host's messages are in the right place.
  const pageIds = new Set(items.map(({ id }) => id))
  for (const { id } of unconfirmedMessages(threadId)) {
    if (pageIds.has(id)) useAppStore.getState().removeThreadRuntimeItem(threadId, id)
  }
  const held = useAppStore.getState().runtimeItemsByIdByThread[threadId] ?? {}
  const visible = items.filter(({ id, type }) => type !== 'goal' && type !== 'plan' && !held[id])

  const history = getRuntimeHistoryState(threadId)
  const sparseIdsBefore = new Set(history.sparseControlIds)
  for (const { id } of records) history.sparseControlIds.delete(id)
  Object.assign(history, { cursor: nextCursor, needsRebase: false, scan: null })
  useAppStore.getState().prependThreadRuntimeItems(threadId, items, sparseIdsBefore)
  settleInterruptedRuns(threadId)
  failLostMessages(threadId)

  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  noteObsoleteGoalItem(
    history,
    runtimeItemIdsByThread[threadId] ?? [],
    runtimeItemsByIdByThread[threadId] ?? {},
  )
  // The user scrolled to these items, so keep them in memory longer than others.
  const { pagedProtectedSizes } = compactionStateOf(threadId)
  for (const { id } of visible) pagedProtectedSizes.set(id, 0)
  scheduleRuntimeWindowCompaction([threadId])
  return visible.length > 0
}
