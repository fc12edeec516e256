import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { interestedThreadIds } from '../../../runtime/connections/threadInterestWire.ts'
import { forgetRuntimeHistoryScans } from '../../../runtime/history/historyScans.ts'
import { remoteThreadId } from '../../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isHistoryHydrated } from '../historyLoads.ts'
import { ensureThreadHistoryHydrated } from '../hydration.ts'
import { hasUncertainMessages } from '../unconfirmedMessages.ts'
import { getRuntimeEventPipeline } from '../../events/getRuntimeEventPipeline.ts'
import { failLostLaunches } from './failLostLaunches.ts'

/**
 * Brings the watched threads of a host up to date after a reconnect. Pass `isFull` if events were lost.
 * Otherwise the host sends the missed events again, and only threads without a complete history are read.
 * Runs in the background.
 */
export function recoverWatchedThreads(connectionKey: string, { isFull }: { isFull: boolean }): void {
  failLostLaunches(connectionKey)
  const { runtimeHydrationStatus } = useAppStore.getState()
  for (const hostThreadId of interestedThreadIds(connectionKey)) {
    const threadId = remoteThreadId(connectionKey, hostThreadId)
    // Force a full read if events were lost. Reading only the changes wouldn't return the messages that are
    // queued for the agent, because these have their own events.
    if (isFull) forgetRuntimeHistoryScans(threadId)
    const isInDoubt = runtimeHydrationStatus[threadId] === 'failed' || hasUncertainMessages(threadId)
    if (isFull || isInDoubt) getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
    // Ignore errors, because the thread itself shows that its history couldn't be loaded.
    else if (!isHistoryHydrated(threadId)) ignoreFailure(ensureThreadHistoryHydrated(threadId))
  }
}
