import {
  type GitFileChange,
  type GitStatusEntry,
  isCommittable,
  isTakenWithAll,
} from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { runSyncAction } from '../actions/sync.ts'
import { getTargetStatus, type Review } from '../reviewTarget.ts'

/** Whether a branch has commits here that a merge on the forge would leave out. */
export function hasMoreThan(
  pullRequest: Pick<PrSummary, 'headSha'>,
  status: Pick<GitStatusEntry, 'ahead' | 'tracking' | 'headSha' | 'isPushedElsewhere'>,
): boolean {
  const { ahead, tracking, headSha, isPushedElsewhere } = status
  // A branch may go on following the one that it was begun at, and stays ahead of that however often it is pushed.
  const isSameHead = headSha !== undefined && headSha === pullRequest.headSha
  const isUnknown = tracking === '' && !isPushedElsewhere && pullRequest.headSha !== ''
  return !isSameHead && (ahead > 0 || isUnknown)
}

/**
 * Whether a merge on the forge would leave out changes here. New files may have lain in a project's folder for long, and
 * belong to nothing. A worktree begins without any: there, they are work.
 */
export function hasEdits(
  { staged, unstaged }: Pick<GitStatusEntry, 'staged' | 'unstaged'>,
  { isWorktree }: { isWorktree: boolean },
): boolean {
  const isEdit = (change: GitFileChange) =>
    isWorktree ? isTakenWithAll(change) : change.status !== '?' && isCommittable(change)
  return staged.length > 0 || unstaged.some(isEdit)
}

/** Agents often leave the commit to the user. */
export const askToLeaveEditsOut = (): Promise<boolean> =>
  askToConfirm({
    title: t('Merge without your last changes?'),
    body: t("Files on this branch have changes that weren't committed. The merge would leave them out."),
    confirmLabel: t('Merge'),
  })

/**
 * Whether to merge on the forge now. Commits that it would leave out are offered to be pushed: merging is then for later, when
 * their checks have run.
 */
export async function isReadyToMerge(
  review: Review,
  pullRequest: Pick<PrSummary, 'headSha'>,
): Promise<boolean> {
  const status = getTargetStatus(review)
  if (!status) return true
  if (!hasMoreThan(pullRequest, status)) return !hasEdits(status, review) || askToLeaveEditsOut()
  const isPushWanted = await askToConfirm({
    title: t('Push first?'),
    body: t("This branch has commits that weren't pushed. The merge would leave them out."),
    confirmLabel: t('Push'),
    confirmVariant: 'primary',
  })
  if (isPushWanted) await runSyncAction(review, 'push')
  return false
}
