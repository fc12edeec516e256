import type { ThreadRuntimeUpdate } from '../../../contracts/records/hosts/hostEvent.ts'
import { useAppStore } from '../../../state/app/store.ts'

/** Shows a state that the thread's host has not reported. Whether its session can go on stays as the host said. */
export function showThreadStatus(
  threadId: string,
  update: Pick<ThreadRuntimeUpdate, 'status' | 'attention'> & Partial<ThreadRuntimeUpdate>,
): void {
  const { threads, updateThreadRuntime } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (thread) updateThreadRuntime(threadId, { canResumeWithConfig: thread.canResumeWithConfig, ...update })
}
