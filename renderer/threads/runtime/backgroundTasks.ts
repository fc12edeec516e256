import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BackgroundTask } from '../../contracts/records/threads/runtimeEvent.ts'
import { setOrDrop } from '../../state/app/recordKeys.ts'
import type { ThreadRuntimeState } from './types.ts'

type TasksState = Pick<ThreadRuntimeState, 'runtimeBackgroundTasksByThread'>

/** `incoming` is null when the host doesn't know the tasks right now, which says nothing about them. */
export function reduceBackgroundTasks(
  { runtimeBackgroundTasksByThread: byThread }: TasksState,
  threadId: string,
  incoming: readonly BackgroundTask[] | null,
): Partial<TasksState> {
  if (!incoming || isSameData(byThread[threadId] ?? [], incoming)) return {}
  const tasks = incoming.length > 0 ? [...incoming] : undefined
  return { runtimeBackgroundTasksByThread: setOrDrop(byThread, threadId, tasks) }
}
