import {
  type GitFileChange,
  type GitStatusEntry,
  isCommittable,
  isIncludedInCommitAll,
} from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { runSyncAction } from '../actions/sync.ts'
import { getTargetStatus, type Review } from '../reviewTarget.ts'

/** Whether the checkout has commits that merging the pull request would leave out. */
export function hasCommitsNotInPr(
  pullRequest: Pick<PrSummary, 'headSha'>,
  status: Pick<GitStatusEntry, 'ahead' | 'tracking' | 'headSha' | 'isPushedElsewhere'>,
): boolean {
  const { ahead, tracking, headSha, isPushedElsewhere } = status
  // Compare the commits, because `ahead` isn't reliable: a branch may still track the one that it was created
  // from, and stays ahead of that even after it is pushed.
  const isSameHead = headSha !== undefined && headSha === pullRequest.headSha
  const isUnknown = tracking === '' && !isPushedElsewhere && pullRequest.headSha !== ''
  return !isSameHead && (ahead > 0 || isUnknown)
}

/**
 * Whether the checkout has uncommitted changes that merging the pull request would leave out. New files count
 * only in a worktree, which starts without any. In a project's own folder they may be old and unrelated.
 */
export function hasEdits(
  { staged, unstaged }: Pick<GitStatusEntry, 'staged' | 'unstaged'>,
  { isWorktree }: { isWorktree: boolean },
): boolean {
  const isEdit = (change: GitFileChange) =>
    isWorktree ? isIncludedInCommitAll(change) : change.status !== '?' && isCommittable(change)
  return staged.length > 0 || unstaged.some(isEdit)
}

/**
 * Asks whether to merge without the uncommitted changes. There often are some, because agents leave the
 * commit to the user.
 */
export const askToLeaveEditsOut = (): Promise<boolean> =>
  askToConfirm({
    title: t('Merge without your last changes?'),
    body: t("This branch has uncommitted changes. They won't be part of the merge."),
    confirmLabel: t('Merge'),
  })

/**
 * Whether the pull request can be merged now. Always asks a question, because a merge can't be undone. If some
 * commits aren't pushed yet, offers to push them instead. The merge then has to wait until the checks of these
 * commits have finished.
 */
export async function isReadyToMerge(
  review: Review,
  pullRequest: Pick<PrSummary, 'headSha' | 'number' | 'title' | 'baseBranch'>,
  mergeLabel: string,
): Promise<boolean> {
  const status = getTargetStatus(review)
  if (!status || !hasCommitsNotInPr(pullRequest, status)) {
    if (status && hasEdits(status, review)) return askToLeaveEditsOut()
    const { number, title, baseBranch } = pullRequest
    return askToConfirm({
      title: t('Merge this pull request?'),
      body: `#${number} ${title} → ${baseBranch}`,
      confirmLabel: mergeLabel,
    })
  }
  const isPushWanted = await askToConfirm({
    title: t('Push first?'),
    body: t("This branch has commits that weren't pushed. The merge would leave them out."),
    confirmLabel: t('Push'),
    confirmVariant: 'primary',
  })
  if (isPushWanted) await runSyncAction(review, 'push')
  return false
}
