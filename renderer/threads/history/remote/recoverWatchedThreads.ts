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
 * Brings the watched threads of a host up to date after its socket was replaced. `isFull`: events were lost. Otherwise
 * the new socket brings what happened meanwhile, and only threads without a history need one. Goes on by itself.
 */
export function recoverWatchedThreads(connectionKey: string, { isFull }: { isFull: boolean }): void {
  failLostLaunches(connectionKey)
  const { runtimeHydrationStatus } = useAppStore.getState()
  for (const hostThreadId of interestedThreadIds(connectionKey)) {
    const threadId = remoteThreadId(connectionKey, hostThreadId)
    // What an agent asks and what waits for it came in events of their own: the conversation's changes lack them.
    if (isFull) forgetRuntimeHistoryScans(threadId)
    const isInDoubt = runtimeHydrationStatus[threadId] === 'failed' || hasUncertainMessages(threadId)
    if (isFull || isInDoubt) getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
    // The thread's hydration status tells when it fails.
    else if (!isHistoryHydrated(threadId)) ignoreFailure(ensureThreadHistoryHydrated(threadId))
  }
}
