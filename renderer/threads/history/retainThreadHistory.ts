import { rememberRecentRuntimeWireInterest, retainRendererEventInterest } from '../../runtime/interests.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { getRuntimeEventPipeline } from '../events/getRuntimeEventPipeline.ts'
import { isHistoryHydrated, retainedHistories } from './historyLoads.ts'
import { ensureThreadHistoryHydrated } from './hydration.ts'

export type ThreadHistoryLease = {
  /**
   * Resolves false if the history can't be loaded now. The thread's hydration status says whether that was a
   * failure.
   */
  ready: Promise<boolean>
  /** Idempotent. */
  release: () => void
}

/** Keeps a thread's history loaded and up to date while a view shows it. */
export function retainThreadHistory(threadId: string): ThreadHistoryLease {
  const interest = retainRendererEventInterest('runtime', threadId)
  const letGo = retainedHistories.hold(threadId)
  let isReleased = false
  async function load(): Promise<boolean> {
    // Subscribe to events before reading the history, or those in between are lost.
    await interest.ready
    if (isReleased) return isHistoryHydrated(threadId)
    if (!isHistoryHydrated(threadId)) await ensureThreadHistoryHydrated(threadId)
    else if (!interest.continuous) getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
    return whenSettled(threadId)
  }
  // A thread may be opened before it is in the store, for example if it was just created in another window.
  // Only the store says which host to ask for its history, so load the history again once the thread is
  // there.
  const stopAwaitingRow = useAppStore.subscribe(
    ({ threads }) => threadsById(threads).has(threadId),
    (isListed) => isListed && ignoreFailure(load()),
  )
  return {
    ready: load(),
    release() {
      if (isReleased) return
      isReleased = true
      stopAwaitingRow()
      letGo()
      // Stay subscribed for a while, because users switch back and forth between a few threads.
      rememberRecentRuntimeWireInterest(threadId)
      interest.release()
    },
  }
}

/** Waits until no read is in progress, including reads that replace the current one. */
function whenSettled(threadId: string): Promise<boolean> {
  const status = () => useAppStore.getState().runtimeHydrationStatus[threadId]
  return new Promise((resolve) => {
    const settle = () => {
      if (status() === 'pending') return
      stop()
      resolve(isHistoryHydrated(threadId) && status() !== 'failed')
    }
    const stop = useAppStore.subscribe((state) => state.runtimeHydrationStatus[threadId], settle)
    settle()
  })
}
