import type { ThreadRuntimeUpdate } from '../../../contracts/records/hosts/hostEvent.ts'
import { useAppStore } from '../../../state/app/store.ts'

/**
 * Shows a status that the thread's host hasn't reported. Whether the agent can be resumed
 * (`canResumeWithConfig`) stays unchanged, unless `update` contains it.
 */
export function showThreadStatus(
  threadId: string,
  update: Pick<ThreadRuntimeUpdate, 'status' | 'attention'> & Partial<ThreadRuntimeUpdate>,
): void {
  const { threads, updateThreadRuntime } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (thread) updateThreadRuntime(threadId, { canResumeWithConfig: thread.canResumeWithConfig, ...update })
}
