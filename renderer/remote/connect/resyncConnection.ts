import { restartCatalogSync } from '../../runtime/catalogSync/catalogSync.ts'
import {
  restartConnectionSequences,
  setConnectionResumePoint,
} from '../../runtime/connections/connectionSequences.ts'
import { forgetRuntimeHistoryScans } from '../../runtime/history/historyScans.ts'
import { forgetViewedThread } from '../../runtime/history/viewedThreads.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { forgetHistoryHydrated } from '../../threads/history/historyLoads.ts'
import {
  getRuntimeEventPipeline,
  sequenceResumeTracker,
} from '../../threads/events/getRuntimeEventPipeline.ts'
import { recoverWatchedThreads } from '../../threads/history/remote/recoverWatchedThreads.ts'
import { followedThreadIds } from './followedThreadIds.ts'
import { forgetRowSequences } from './rowSequences.ts'
import { scheduleServerRefresh } from './refresh.ts'

/**
 * Call when the host can't deliver all events since the last one that arrived. Reads its lists and the
 * watched threads again. New events are counted from `sequence` on. `isNewEpoch` means that the host has
 * restarted its numbering, which makes all stored sequences invalid.
 */
export function resyncConnection(
  connectionKey: string,
  { sequence, epoch, isNewEpoch }: { sequence: number; epoch: string | undefined; isNewEpoch: boolean },
): void {
  if (isNewEpoch) forgetThreadHistories(connectionKey)
  setConnectionResumePoint(connectionKey, sequence, epoch)
  restartConnectionSequences(connectionKey)
  forgetRowSequences(connectionKey)
  restartCatalogSync(connectionKey)
  scheduleServerRefresh(connectionKey, { includeAgentStatuses: true })
  recoverWatchedThreads(connectionKey, { isFull: true })
}

function forgetThreadHistories(connectionKey: string): void {
  sequenceResumeTracker.clearSequenceTracking()
  for (const hostThreadId of followedThreadIds(connectionKey)) {
    const threadId = remoteThreadId(connectionKey, hostThreadId)
    // Drop the thread's queued events, because its history is read again and contains them. They couldn't be
    // recognized as duplicates, since the numbers of the applied events were just deleted.
    getRuntimeEventPipeline().discardQueued(threadId)
    forgetRuntimeHistoryScans(threadId)
    forgetViewedThread(threadId)
    forgetHistoryHydrated(threadId)
  }
}
