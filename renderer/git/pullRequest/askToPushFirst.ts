import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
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
 * Whether a merge on the forge takes all commits of the branch. If not, it offers to push them: merging is then for later, when
 * their checks have run.
 */
export async function isAllPushed(review: Review, pullRequest: Pick<PrSummary, 'headSha'>): Promise<boolean> {
  const status = getTargetStatus(review)
  if (!status || !hasMoreThan(pullRequest, status)) return true
  const isPushWanted = await askToConfirm({
    title: t('Push first?'),
    body: t("This branch has commits that weren't pushed. The merge would leave them out."),
    confirmLabel: t('Push'),
    confirmVariant: 'primary',
  })
  if (isPushWanted) await runSyncAction(review, 'push')
  return false
}
