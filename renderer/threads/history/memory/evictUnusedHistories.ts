import { forgetRuntimeHistoryScans } from '../../../runtime/history/historyScans.ts'
import { forgetRuntimeHistoryState } from '../../../runtime/history/runtimeHistoryState.ts'
import { forgetRecentRuntimeWireInterest } from '../../../runtime/interests.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { threadHolds } from '../../../state/threads/holds.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'
import { forgetCompactionState } from './compactionStates.ts'
import { forgetHistoryHydrated, retainedHistories } from '../historyLoads.ts'
import { selectRuntimeEvictions } from './selectRuntimeEvictions.ts'
import { unconfirmedMessages } from '../unconfirmedMessages.ts'

const INTERVAL_MS = 10_000
let timer: ReturnType<typeof setTimeout> | undefined

/** Schedules the removal of unused histories from memory. Call when threads took up more memory. */
export function scheduleHistoryEvictions(): void {
  timer ??= setTimeout(() => {
    timer = undefined
    evictUnusedHistories()
  }, INTERVAL_MS)
}

/** Evicts histories that no view uses, least recently viewed first, until the rest fits the memory limits. */
export function evictUnusedHistories(): void {
  const state = useAppStore.getState()
  const inUse = new Set([...threadHolds(), ...shownPanes(state.view), ...state.keepAlivePaneIds])
  const viewedAt = (threadId: string) => state.lastViewedAtByThreadId[threadId] ?? 0
  const itemCount = (threadId: string) => state.runtimeItemIdsByThread[threadId]!.length
  const unused = Object.keys(state.runtimeItemIdsByThread)
    .filter((threadId) => !inUse.has(threadId) && !retainedHistories.has(threadId))
    .filter((threadId) => unconfirmedMessages(threadId).length === 0)
    // If new events arrive for an evicted thread, it returns with only a few items. Among threads that were
    // viewed equally long ago, evict such small ones first.
    .sort((a, b) => viewedAt(a) - viewedAt(b) || itemCount(a) - itemCount(b))
  for (const threadId of selectRuntimeEvictions(state, unused)) {
    state.evictThreadRuntimeItems(threadId)
    forgetRecentRuntimeWireInterest(threadId)
    forgetHistoryHydrated(threadId)
    forgetRuntimeHistoryState(threadId)
    forgetRuntimeHistoryScans(threadId)
    forgetCompactionState(threadId)
  }
}
