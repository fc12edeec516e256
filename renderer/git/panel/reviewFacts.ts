import {
  type GitFileChange,
  type GitStatusEntry,
  hasCommittable,
  hasUncommitted,
} from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { isMergedAndDeleted, isMergedByPullRequest } from '../../state/git/pullRequests/badgeState.ts'
import type { WorktreeSourceInfo } from '../../state/git/gitCache.ts'

/** What git review shows for a checkout, and which actions it offers. */
export type ReviewFacts = {
  conflicts: readonly GitFileChange[]
  /** Whether there are changes or a merge to commit. A merge needs a commit even if it changes no file. */
  hasSomethingToCommit: boolean
  /** Whether there is a remote, and the branch wasn't merged and deleted there. */
  canSync: boolean
  emptyState: 'folder-gone' | 'not-a-repository' | 'no-changes' | 'only-a-merge' | undefined
  /**
   * Whether to show the buttons that merge the branch, or open a pull request for it. They are disabled while
   * there is nothing to do, but stay visible. So these two must not depend on anything that a commit, a push, a
   * merge or a new pull request changes.
   */
  takesMerges: boolean
  takesPullRequests: boolean
  /** Whether there is something to merge now, and nothing that has to be committed first. */
  canMerge: boolean
  sourceToPull: { branch: string; count: number } | undefined
}

type Checkout = {
  source: WorktreeSourceInfo | undefined
  pullRequest: PrSummary | null | undefined
  /** Whether the host can reach the project's code forge. */
  hasForge: boolean
  defaultBranch: string | undefined
  isWorktree: boolean
  /**
   * Whether the worktree belongs to an experiment. The user selects and merges the best result there, so git
   * review doesn't offer to merge.
   */
  isExperimentWorktree: boolean
}

export function reviewFacts(
  status: GitStatusEntry,
  { source, pullRequest, hasForge, defaultBranch, isWorktree, isExperimentWorktree }: Checkout,
): ReviewFacts {
  const isMerging = status.mergeInProgress === true
  const hasSomethingToCommit = isMerging || hasCommittable(status)
  const {
    sourceBranch,
    commitsAhead = 0,
    sourceAhead = 0,
  } = (isExperimentWorktree || !status.isRepo ? undefined : source) ?? {}
  const hasWorkToMerge = commitsAhead > 0 && !isMergedByPullRequest(pullRequest, status.headSha, sourceBranch)
  // A detached HEAD has no branch.
  const isOffDefaultBranch = status.branch !== '' && status.branch !== defaultBranch
  return {
    conflicts: (isMerging && status.conflictFiles) || [],
    hasSomethingToCommit,
    canSync: status.hasRemote && !isMergedAndDeleted(pullRequest, status),
    emptyState: emptyStateOf(status),
    takesMerges: status.isRepo && isWorktree && !isExperimentWorktree,
    takesPullRequests:
      status.hasRemote && hasForge && (isWorktree || Boolean(sourceBranch) || isOffDefaultBranch),
    canMerge: isWorktree && !isMerging && !hasUncommitted(status) && hasWorkToMerge && Boolean(sourceBranch),
    sourceToPull:
      sourceBranch && sourceAhead > 0 && !isMerging
        ? { branch: sourceBranch, count: sourceAhead }
        : undefined,
  }
}

function emptyStateOf(status: GitStatusEntry): ReviewFacts['emptyState'] {
  if (!status.isRepo) return status.isFolderGone ? 'folder-gone' : 'not-a-repository'
  if (status.staged.length + status.unstaged.length + (status.conflictFiles?.length ?? 0) > 0)
    return undefined
  return status.mergeInProgress ? 'only-a-merge' : 'no-changes'
}
