import { mergeIntoSource, pullSourceBranch } from '../../git/actions/merges.ts'
import { findReviewTarget } from '../../git/reviewTarget.ts'
import type { Seen } from '../../runtime/connections/seenNow.ts'
import { findExperimentByWorktree } from '../../state/app/useExperimentsStore.ts'
import { deleteWorktreeWithThreads } from '../../threads/actions/worktrees/deleteWorktreeWithThreads.ts'

/* Actions between a worktree's branch and the branch it was created from. Outcomes are shown as toasts. */

export async function mergeWorktreeIntoSource(projectId: string, worktreePath: string): Promise<void> {
  const target = findMergeTarget(projectId, worktreePath)
  if (target) await mergeIntoSource(target)
}

export async function mergeAndRemoveWorktree(projectId: string, worktreePath: string): Promise<void> {
  const target = findMergeTarget(projectId, worktreePath)
  const remove = (seen: Seen) => void deleteWorktreeWithThreads(projectId, worktreePath, seen)
  if (target) await mergeIntoSource(target, undefined, { onMerged: remove, removesWorktree: true })
}

export async function pullWorktreeFromSource(projectId: string, worktreePath: string): Promise<void> {
  const target = findReviewTarget(projectId, worktreePath)
  if (target) await pullSourceBranch(target)
}

/**
 * Returns the checkout whose branch to merge. Undefined for a worktree of an experiment, because the experiment
 * merges the winner itself.
 */
const findMergeTarget = (projectId: string, worktreePath: string) =>
  findExperimentByWorktree(projectId, worktreePath) ? undefined : findReviewTarget(projectId, worktreePath)
