import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'

/** Marks other agents' runs in a loaded history as stopped, unless the thread itself is still working. */
export function settleInterruptedRuns(threadId: string): void {
  const { threads, reconcileStaleSubAgents } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (thread && isTurnActiveStatus(thread.status)) return
  reconcileStaleSubAgents(threadId, { preserveObservedLive: true })
}
