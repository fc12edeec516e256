import { folderStatus } from '../../state/git/folderStatus.ts'
import { prDetailsKey, targetPrKey } from '../../state/git/prKeys.ts'
import type { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import {
  type PullRequestBadgeState,
  pullRequestBadgeState,
  pullRequestDisplayState,
  pullRequestIsActive,
} from '../../state/git/pullRequests/badgeState.ts'
import { checksOfHead, combineChecksStatus } from '../../state/git/pullRequests/ciChecks.ts'

type GitState = ReturnType<typeof useGitStatusStore.getState>

/** A flat object, so that a badge only renders again when it looks different. */
export type GitBadgeFacts = {
  kind: 'unknown' | 'repository' | 'no-repository' | 'folder-gone' | 'polling-problem'
  insertions: number
  deletions: number
  prState: PullRequestBadgeState | undefined
  canCreatePr: boolean
}

export function selectGitBadge(git: GitState, projectId: string, worktreePath?: string): GitBadgeFacts {
  const status = folderStatus(git, projectId, worktreePath)
  const summary = git.prData[targetPrKey(projectId, worktreePath)]
  const isActive = pullRequestIsActive(summary?.state)
  // A worktree only exists for its pull request, so always show the pull request there. The project's own
  // folder is used for other work once its pull request is merged or closed, so hide the pull request then.
  const shown = worktreePath || isActive ? summary : undefined
  const checks = shown ? checksOfHead(shown, git.prDetails[prDetailsKey(projectId, shown.number)]) : undefined
  const kind = !status
    ? 'unknown'
    : status.isRepo
      ? 'repository'
      : status.isFolderGone
        ? 'folder-gone'
        : 'no-repository'
  return {
    kind: git.githubPollingProblems[projectId] ? 'polling-problem' : kind,
    insertions: status?.totalInsertions ?? 0,
    deletions: status?.totalDeletions ?? 0,
    prState: shown
      ? pullRequestBadgeState(
          pullRequestDisplayState(shown),
          combineChecksStatus(checks, shown.checksStatus),
          shown,
        )
      : undefined,
    canCreatePr: Boolean(
      worktreePath && git.ghAvailable[projectId] && !isActive && status?.tracking && status.ahead === 0,
    ),
  }
}
