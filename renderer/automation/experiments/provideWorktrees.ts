/*
 * Has the host create a worktree for each candidate, then brings the threads and the stored record
 * in line with the result. The paths go into the threads first, then whatever is left of failed
 * candidates is removed. With at least two worktrees and a complete removal, the experiment goes
 * on. Otherwise the created worktrees are removed too, and the record is deleted if nothing was
 * left behind, or kept if something was.
 */
import type { Experiment, ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { worktreeRootOptions } from '../../threads/actions/worktrees/worktreeRoot.ts'
import { candidateIds, deleteCandidateThreads, failThreads, patchThreads } from './candidateThreads.ts'
import { asRemoved, hostEntry, isRemoved, removeCandidateWorktrees } from './candidateWorktrees.ts'
import { warnOfIncompleteCleanup } from './cleanUpExperiment.ts'
import {
  commitManagedExperimentChange,
  commitManagedExperimentRemoval,
  type ExperimentThreadRow,
} from './rootExperimentAuthority.ts'

type Paths = ReadonlyMap<string, string>

/**
 * Creates the worktrees of a new experiment and stores them in its record. Returns their paths by thread id.
 * The result is empty if the experiment can't run, and undefined if the experiment has been removed. Failures
 * are shown to the user.
 */
export async function provideWorktrees(experiment: Experiment, project: Project): Promise<Paths | undefined> {
  const paths = await createWorktrees(experiment, project)
  for (const [threadId, worktreePath] of paths) patchThreads([threadId], { worktreePath })
  // With candidates A, B and C and paths for A and C, this is [B]. If the whole call failed, it
  // contains all candidates.
  const failed = experiment.candidates.filter(({ threadId }) => !paths.has(threadId))
  // Worktrees whose creation failed may still exist if the host's answer was lost, so remove them, too.
  const removal = await removeCandidateWorktrees(project, failed)
  try {
    // One failure among three candidates leaves two paths, so the experiment goes on. One failure
    // among two leaves a single path, and the other worktree is removed as well.
    if (paths.size < 2 || !removal.isComplete) {
      const made = experiment.candidates.filter(({ threadId }) => paths.has(threadId))
      const rest = await removeCandidateWorktrees(project, made)
      failThreads(candidateIds(experiment))
      // The `await` keeps a rejection inside this `try`, so that the handler below deals with it.
      if (removal.isComplete && rest.isComplete) return await giveUp(experiment)
      warnOfIncompleteCleanup(removal.reason ?? rest.reason)
      // A worktree that was created but couldn't be removed is stored with its path as 'owned', so
      // the record still leads to it.
      await recordWorktrees(experiment.id, paths, [...removal.removedIds, ...rest.removedIds])
      return new Map()
    }
    failThreads(removal.removedIds)
    await recordWorktrees(experiment.id, paths, removal.removedIds)
    return paths
  } catch (error) {
    // Keep the experiment's record. It contains the names of the branches, with which the worktrees can be
    // found when the user discards the experiment.
    failThreads(candidateIds(experiment))
    showFailure(error)
    return new Map()
  }
}

async function createWorktrees(
  { baseBranch, baseCommit, candidates }: Experiment,
  project: Project,
): Promise<Paths> {
  const paths = new Map<string, string>()
  const copyIgnoredPatterns = project.scripts?.worktreeCopyPatterns
  try {
    // One call covers all candidates, and its answers are matched to them by index, so the order
    // of `candidates` must be kept.
    const answers = await callHost('createExperimentWorktrees', {
      projectLocation: project.location,
      sourceBranch: baseBranch,
      baseCommit,
      candidates: candidates.map(hostEntry),
      ...worktreeRootOptions(project),
      ...(copyIgnoredPatterns && { copyIgnoredPatterns }),
    })
    // A missing answer counts as a failure without a reason. One failed candidate doesn't stop the
    // others from being used.
    candidates.forEach(({ threadId }, index) => {
      const { path, error } = answers.candidates[index] ?? {}
      const reason = error ? translateErrorMessage(new Error(error)) : ''
      if (path) paths.set(threadId, path)
      else
        toast.danger(
          t("The worktree of candidate {number} couldn't be created. {reason}", {
            number: index + 1,
            reason,
          }),
        )
    })
  } catch (error) {
    // The map stays empty here, so the caller treats every candidate as failed and tries to remove
    // its worktree.
    showFailure(error)
  }
  return paths
}

async function giveUp(experiment: Experiment): Promise<undefined> {
  // The record goes first. If that throws, the threads still exist and the caller marks them as
  // failed.
  await commitManagedExperimentRemoval(experiment.id, 'delete')
  deleteCandidateThreads(experiment)
  toast.danger(t("The experiment couldn't start: fewer than two worktrees could be created."))
  return undefined
}

async function recordWorktrees(
  experimentId: string,
  paths: Paths,
  removedIds: readonly string[],
): Promise<void> {
  patchThreads(removedIds, { worktreePath: undefined, worktreeBranch: undefined })
  // May be called again with a newer record after a conflict, so the candidates are derived from
  // the argument and not from the experiment that the caller holds.
  await commitManagedExperimentChange(experimentId, (experiment) => {
    const candidates = experiment.candidates.map((candidate): ExperimentCandidate => {
      if (isRemoved(candidate) || removedIds.includes(candidate.threadId)) return asRemoved(candidate)
      const worktreePath = paths.get(candidate.threadId)
      return worktreePath ? { ...candidate, worktreePath, worktreeState: 'owned' } : candidate
    })
    // A removed candidate detaches its thread from the worktree and fails it. One without a path
    // gets no row, which leaves its thread out of the command.
    const rows = candidates.flatMap((candidate): ExperimentThreadRow[] => {
      const { threadId, worktreePath: path, worktreeBranch: branch } = candidate
      if (isRemoved(candidate)) return [{ threadId, worktree: null, fail: true }]
      return path ? [{ threadId, worktree: { path, branch } }] : []
    })
    return { record: { ...experiment, candidates, updatedAt: new Date().toISOString() }, rows }
  })
}
