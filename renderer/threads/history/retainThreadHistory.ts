import { rememberRecentRuntimeWireInterest, retainRendererEventInterest } from '../../runtime/interests.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { getRuntimeEventPipeline } from '../events/getRuntimeEventPipeline.ts'
import { isHistoryHydrated, retainedHistories } from './historyLoads.ts'
import { ensureThreadHistoryHydrated } from './hydration.ts'

export type ThreadHistoryLease = {
  /** Resolves false when the history can't be had now: the thread's hydration status tells whether it failed. */
  ready: Promise<boolean>
  /** Only its first call counts. */
  release: () => void
}

/** Keeps a thread's history loaded and up to date while a view shows it. */
export function retainThreadHistory(threadId: string): ThreadHistoryLease {
  const interest = retainRendererEventInterest('runtime', threadId)
  const letGo = retainedHistories.hold(threadId)
  let isReleased = false
  async function load(): Promise<boolean> {
    // Events must be on their way before the history is read, or those in between are lost.
    await interest.ready
    if (isReleased) return isHistoryHydrated(threadId)
    if (!isHistoryHydrated(threadId)) await ensureThreadHistoryHydrated(threadId)
    else if (!interest.continuous) getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
    return whenSettled(threadId)
  }
  // Only a thread's row tells whom to ask. One that began elsewhere may be opened before its row is here.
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
      // Users go back and forth between a few threads.
      rememberRecentRuntimeWireInterest(threadId)
      interest.release()
    },
  }
}

/** Waits for reads that are under way: one may have taken the place of another. */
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
