/*
 * Shows the checked out branch and a button that refreshes the review. In a project's own folder
 * that isn't read-only, the branch opens a picker, which can switch the branch or open the review
 * of another worktree. Elsewhere it is plain text.
 */
import { GitBranch, RefreshCw } from 'lucide-react'
import { BranchPicker } from '../../composer/branches/BranchPicker.tsx'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import type { Review } from '../reviewTarget.ts'
import { switchBranch } from '../actions/switchBranch.ts'
import type { GitReviewState } from './useGitReview.ts'

/** The branch, and how many commits it is ahead of and behind its remote. */
export function BranchSummary({ review, status }: { review: Review; status: GitStatusEntry | undefined }) {
  // A detached HEAD has no branch. Show its commit to keep the button for switching to one.
  const shown = status?.branch || status?.headSha?.slice(0, 7)
  // Applies before the first status arrives, and also when there is neither a branch nor a commit
  // to name.
  if (!status || !shown) return null
  const { branch, tracking, ahead, behind } = status
  const name = (
    <>
      <GitBranch className="size-3.5 shrink-0" />
      <span className="truncate">{shown}</span>
    </>
  )
  // With a detached HEAD, `branch` is empty but `shown` holds seven characters of the commit. The
  // picker then gets no current branch and doesn't offer to move one. The counts need a tracked
  // branch and a difference: 1 ahead and 2 behind gives `↓2 ↑1`, while 0 and 0 shows nothing.
  return (
    <>
      {review.isWorktree || review.readOnlyReason ? (
        <span title={shown} className="flex min-w-0 items-center gap-1 px-1.5 text-xs text-muted">
          {name}
        </span>
      ) : (
        <BranchPicker
          hideWorktreeToggle
          showMoveBranchAction={branch !== ''}
          popoverPlacement="bottom start"
          projectId={review.project.id}
          currentBranch={branch}
          value={shown}
          onSwitchBranch={(chosen, createNew) => switchBranch(review.project.id, chosen, createNew)}
          onSelect={({ worktreePath }) => worktreePath && openGitReview(review.project.id, worktreePath)}
          trigger={
            <Button
              size="sm"
              variant="ghost"
              aria-label={t('Switch branch: {branch}', { branch: shown })}
              className="min-w-0 shrink gap-1 px-1.5 text-xs font-normal text-muted"
            >
              {name}
            </Button>
          }
        />
      )}
      {tracking && ahead + behind > 0 && (
        <span
          title={t('{behind} to pull, {ahead} to push', { behind, ahead })}
          className="shrink-0 px-1 text-xs text-muted tabular-nums"
        >
          {`↓${behind} ↑${ahead}`}
        </span>
      )}
    </>
  )
}

type RefreshProps = Pick<GitReviewState, 'review' | 'isRefreshing'> & { isRound?: boolean }

export function RefreshButton({ review, isRefreshing, isRound }: RefreshProps) {
  // The button stays enabled during a refresh. `useGitReview` counts the running refreshes, so
  // after two quick presses the icon spins until both have finished.
  return (
    <IconButton
      size={isRound ? 'lg' : 'sm'}
      className={isRound ? 'rounded-full' : ''}
      label={t('Refresh')}
      onPress={review.onRefresh}
    >
      <RefreshCw className={isRefreshing ? 'motion-safe:animate-spin' : ''} />
    </IconButton>
  )
}
