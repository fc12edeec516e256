import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { asleep } from '../../state/threads/threadStatus.ts'
import { useThreadLiveWorkflowStore } from '../../threads/workflows/useThreadLiveWorkflowStore.ts'

/*
 * Functions for the threads in which the agents of an experiment work. They only change this window's copies,
 * because the host updates its own when it receives a command for the experiment.
 */

export const candidateIds = ({ candidates }: Experiment) => candidates.map(({ threadId }) => threadId)

/**
 * Returns a thread that is working in a candidate's worktree. This may also be a fork, for example, whose
 * unfinished changes would be mistaken for those of the candidate.
 */
export function findThreadAtWork({ projectId, candidates }: Experiment): Thread | undefined {
  const { liveThreadIds } = useThreadLiveWorkflowStore.getState()
  const isConcerned = (thread: Thread) =>
    candidates.some(
      ({ threadId, worktreePath }) =>
        threadId === thread.id ||
        (worktreePath !== undefined &&
          worktreePath === thread.worktreePath &&
          projectId === thread.projectId),
    )
  return useAppStore
    .getState()
    .threads.find(
      (thread) =>
        (isActiveThreadStatus(thread.status) || liveThreadIds.has(thread.id)) && isConcerned(thread),
    )
}

/** Changes fields of the given threads. The value undefined removes a field. */
export function patchThreads(threadIds: readonly string[], fields: Partial<Thread>): void {
  useAppStore.setState(({ threads }) => ({
    threads: threads.map((thread) => (threadIds.includes(thread.id) ? withFields(thread, fields) : thread)),
  }))
}

export function failThreads(threadIds: readonly string[]): void {
  const { updateThreadRuntime } = useAppStore.getState()
  for (const id of threadIds)
    updateThreadRuntime(id, { status: 'error', attention: 'error', canResumeWithConfig: false })
}

export function retireThreads(threadIds: readonly string[]): void {
  // Forget the threads' checkpoints, because they contain files of the deleted worktree.
  useAppStore.setState(({ fileCheckpointsByThread: known }) => ({
    fileCheckpointsByThread: Object.fromEntries(
      Object.entries(known).filter(([id]) => !threadIds.includes(id)),
    ),
  }))
  patchThreads(threadIds, {
    worktreePath: undefined,
    worktreeBranch: undefined,
    ...asleep,
    done: true,
    doneAt: new Date().toISOString(),
  })
}

export function deleteCandidateThreads(experiment: Experiment): void {
  leaveExperimentView(experiment.id)
  for (const id of candidateIds(experiment)) useAppStore.getState().deleteThread(id)
}

export function leaveExperimentView(experimentId: string): void {
  const { view, openHome } = useAppStore.getState()
  if (view.kind === 'experiment' && view.experimentId === experimentId) openHome()
}
