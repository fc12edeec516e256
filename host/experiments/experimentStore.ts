import type { Experiment } from '../../renderer/contracts/records/automation/experiment.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

/** All experiments, with a common revision that every command increases. */
export type ExperimentDocument = { revision: number; experiments: Record<string, Experiment> }

const NAME = 'experiments'

export function readExperiments(store: Store): ExperimentDocument {
  return readHostValue<ExperimentDocument>(store, NAME) ?? { revision: 0, experiments: {} }
}

/** Stores or removes an experiment, and returns the new revision. */
export function writeExperiment(store: Store, id: string, record: Experiment | undefined): number {
  const { revision, experiments } = readExperiments(store)
  if (record) experiments[id] = record
  else delete experiments[id]
  writeHostValue(store, NAME, { revision: revision + 1, experiments })
  return revision + 1
}

/**
 * Throws if the thread competes in an experiment, but has no worktree yet: its agent would start in the
 * project's own folder, and stay there.
 */
export function refuseCandidateWithoutWorktree(store: Store, { groupId, worktreePath }: Thread): void {
  if (!groupId || worktreePath || readExperiments(store).experiments[groupId]?.status !== 'running') return
  throw new HostError(409, 'candidate_without_worktree', 'This candidate has no worktree to work in.')
}

/**
 * Throws if one of the threads competes in an experiment whose worktrees still exist. Phones and browsers
 * don't show experiments, and would remove such a thread with its work like any other.
 */
export function refuseCandidateWorktrees(
  { store, catalog }: HostContext,
  threadIds: readonly string[],
): void {
  const threads = threadIds.flatMap((id) => catalog.thread(id) ?? [])
  refuseWithWorktrees(ownersOf(store, threads))
}

/**
 * Throws if the thread competes in an experiment. Only desktop windows show experiments. For other clients,
 * its threads look like a group that the user has made, from which threads can be moved.
 */
export function refuseToLeaveExperiment(store: Store, thread: Thread): void {
  if (isCandidate(store, thread)) refuseAsOwned()
}

export const isCandidate = (store: Store, thread: Thread): boolean => ownersOf(store, [thread]).length > 0

/**
 * Returns the experiments in which the threads compete. Other clients may have moved further threads into the
 * group of an experiment; these don't count.
 */
function ownersOf(store: Store, threads: readonly Thread[]): Experiment[] {
  return Object.values(readExperiments(store).experiments).filter(({ id, candidates }) =>
    threads.some((thread) => thread.groupId === id && candidates.some((one) => one.threadId === thread.id)),
  )
}

/**
 * Removes a project's experiments. Throws while one of them has worktrees, because nothing else refers to
 * these, and they would be left behind.
 */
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
  throw new HostError(409, 'experiment_owned', 'An experiment is still using this. End the experiment first.')
}
