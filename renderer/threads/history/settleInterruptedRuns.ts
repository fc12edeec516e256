import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'

/** Marks the sub-agents in a loaded history as stopped, unless the thread's own agent is still working. */
export function settleInterruptedRuns(threadId: string): void {
  const { threads, reconcileStaleSubAgents } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (thread && isTurnActiveStatus(thread.status)) return
  reconcileStaleSubAgents(threadId, { preserveObservedLive: true })
}
