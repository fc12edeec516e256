import { FolderGit2, GitFork, GitMerge, GitPullRequest } from 'lucide-react'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { DiffStatChip } from '../../../frame/controls/DiffStatChip.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { keepFocusInPlace } from '../../../frame/util/keepFocusInPlace.ts'
import { pathBasename } from '../../../frame/util/paths.ts'
import {
  FLOATING_BUBBLE_ACTIVE_CLASS,
  FLOATING_PILL_CLASS,
  FLOATING_ROUND_BUTTON_CLASS,
} from '../../../shell/chrome/floatingGlass.ts'
import { isChatSidebarSurface } from '../../../runtime/hostObjects.ts'
import { folderStatus } from '../../../state/git/folderStatus.ts'
import { targetPrKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { useProjectGitReviewShown, useWorktreeGitReviewShown } from '../../../state/selectors/panels.ts'
import { openGitReview } from '../../../threads/actions/panels/openGitReview.ts'
import {
  isMergedAndDeleted,
  PULL_REQUEST_BADGES,
  pullRequestBadgeState,
  pullRequestDisplayState,
} from '../../../state/git/pullRequests/badgeState.ts'

type Props = {
  thread: Thread
  /** Shows the button as a chip, for the row of chips on a phone. */
  compact?: boolean
}

/** Shows the changes in the thread's folder and its pull request, and opens the review. */
export function PullRequestChip({ thread, compact }: Props) {
  const { projectId, worktreePath, worktreeBranch } = thread
  const status = useGitStatusStore((git) => folderStatus(git, projectId, worktreePath))
  const known = useGitStatusStore((git) => git.prData[targetPrKey(projectId, worktreePath)])
  const isProjectShown = useProjectGitReviewShown(projectId)
  const isWorktreeShown = useWorktreeGitReviewShown(projectId, worktreePath)
  const { totalInsertions: insertions = 0, totalDeletions: deletions = 0 } = status ?? {}
  const hasChanges = insertions > 0 || deletions > 0
  // A merged pull request still matters for a worktree, because it means that the worktree can be deleted.
  const pullRequest =
    known?.state !== 'closed' && (known?.state !== 'merged' || worktreePath) ? known : undefined
  // On a phone, only this chip leads from a thread to the review, where the user can push what the agent has
  // committed.
  const { ahead = 0, tracking, hasRemote } = status ?? {}
  const waitsForPush =
    compact && hasRemote && (ahead > 0 || !tracking) && !isMergedAndDeleted(known, status ?? {})
  if (!hasChanges && !worktreePath && !pullRequest && !status?.mergeInProgress && !waitsForPush) return null
  // The chat sidebar has no review to open. A thread that waits for its worktree must not show
  // its project's changes.
  if (isChatSidebarSurface() || (worktreeBranch && !worktreePath)) return null

  const badge =
    pullRequest &&
    PULL_REQUEST_BADGES[
      pullRequestBadgeState(pullRequestDisplayState(pullRequest), pullRequest.checksStatus, pullRequest)
    ]
  const name = worktreeBranch ?? (worktreePath ? pathBasename(worktreePath) : status?.branch)
  const isActive = !compact && (worktreePath ? isWorktreeShown : isProjectShown)
  const label = isActive ? t('Hide changes') : t('Review changes')
  const shape = hasChanges || pullRequest ? FLOATING_PILL_CLASS : FLOATING_ROUND_BUTTON_CLASS
  return (
    <Tooltip content={name || label} delay={0}>
      <button
        type="button"
        data-keep-clear-of-toasts
        data-opens-beside
        aria-pressed={compact ? undefined : isActive}
        className={
          compact ? 'm-chip' : `[&_.lucide]:size-3.5 ${shape} ${isActive ? FLOATING_BUBBLE_ACTIVE_CLASS : ''}`
        }
        onMouseDown={compact ? undefined : keepFocusInPlace}
        onClick={() => openGitReview(projectId, worktreePath)}
      >
        <span className="sr-only">{label}</span>
        {worktreePath ? (compact || !pullRequest) && <GitFork /> : compact && <FolderGit2 />}
        {status?.mergeInProgress && !worktreePath && <GitMerge />}
        {pullRequest && (
          <span className="flex items-center gap-1 tabular-nums">
            <GitPullRequest aria-label={badge ? t(badge.label) : undefined} className={badge?.className} />
            {`#${pullRequest.number}`}
          </span>
        )}
        {compact && ahead > 0 && (
          <span aria-hidden className="text-accent-soft-foreground tabular-nums">{`↑${ahead}`}</span>
        )}
        <DiffStatChip animated={!compact} insertions={insertions} deletions={deletions} />
      </button>
    </Tooltip>
  )
}
