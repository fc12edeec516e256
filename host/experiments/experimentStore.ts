import type { Experiment } from '../../renderer/contracts/records/automation/experiment.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

/** All experiments under one revision, which every command raises. */
export type ExperimentDocument = { revision: number; experiments: Record<string, Experiment> }

const NAME = 'experiments'

export function readExperiments(store: Store): ExperimentDocument {
  return readHostValue<ExperimentDocument>(store, NAME) ?? { revision: 0, experiments: {} }
}

/** Stores one record, or removes it. Answers the new revision. */
export function writeExperiment(store: Store, id: string, record: Experiment | undefined): number {
  const { revision, experiments } = readExperiments(store)
  if (record) experiments[id] = record
  else delete experiments[id]
  writeHostValue(store, NAME, { revision: revision + 1, experiments })
  return revision + 1
}

/** Its agent would work in the project's own folder, and stay there once the worktree has come. */
export function refuseCandidateWithoutWorktree(store: Store, { groupId, worktreePath }: Thread): void {
  if (!groupId || worktreePath || readExperiments(store).experiments[groupId]?.status !== 'running') return
  throw new HostError(409, 'candidate_without_worktree', 'This candidate has no worktree to work in.')
}

/** Phones and browsers know nothing of experiments, and would remove a candidate with its work like any other thread. */
export function refuseCandidateWorktrees(
  { store, catalog }: HostContext,
  threadIds: readonly string[],
): void {
  const threads = threadIds.flatMap((id) => catalog.thread(id) ?? [])
  refuseWithWorktrees(ownersOf(store, threads))
}

/** Desktop windows find an experiment by its candidates' group, which other clients take for one of the user's own. */
export function refuseToLeaveExperiment(store: Store, thread: Thread): void {
  if (isCandidate(store, thread)) refuseAsOwned()
}

export const isCandidate = (store: Store, thread: Thread): boolean => ownersOf(store, [thread]).length > 0

/** Other clients may have put threads into a candidates' group that the experiment knows nothing of. Those are free. */
function ownersOf(store: Store, threads: readonly Thread[]): Experiment[] {
  return Object.values(readExperiments(store).experiments).filter(({ id, candidates }) =>
    threads.some((thread) => thread.groupId === id && candidates.some((one) => one.threadId === thread.id)),
  )
}

/** For a project that goes. Refuses while one of its experiments has worktrees: nothing else names them. */
export function removeProjectExperiments(store: Store, projectId: string): void {
  const own = Object.values(readExperiments(store).experiments).filter((one) => one.projectId === projectId)
  refuseWithWorktrees(own)
  for (const { id } of own) writeExperiment(store, id, undefined)
}

function refuseWithWorktrees(experiments: readonly Experiment[]): void {
  if (experiments.every(({ candidates }) => candidates.every((one) => one.worktreeState === 'removed')))
    return
  refuseAsOwned()
}

function refuseAsOwned(): never {
  throw new HostError(409, 'experiment_owned', 'An experiment still uses this. End the experiment first.')
}
