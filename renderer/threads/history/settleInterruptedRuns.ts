import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'

/** Other agents that a loaded history shows at work have long stopped, unless the thread itself is still at work. */
export function settleInterruptedRuns(threadId: string): void {
  const { threads, reconcileStaleSubAgents } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (thread && isTurnActiveStatus(thread.status)) return
  reconcileStaleSubAgents(threadId, { preserveObservedLive: true })
}
