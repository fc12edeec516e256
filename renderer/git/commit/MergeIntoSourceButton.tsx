/*
 * Offers to merge the review's branch into its source branch and, if the parent supports it, to
 * delete the worktree and its threads afterwards. Both choices go through mergeIntoSource, and the
 * panel state supplies the progress. If merging isn't possible, the button's title gives the
 * reason.
 */
import { GitMerge, Trash2 } from 'lucide-react'
import { type GitStatusEntry, hasUncommitted } from '../../contracts/records/git/gitStatus.ts'
import { t } from '../../frame/text/t.ts'
import type { Seen } from '../../runtime/connections/seenNow.ts'
import { mergeIntoSource } from '../actions/merges.ts'
import type { Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { SplitButton } from './SplitButton.tsx'

type Props = {
  review: Review
  status: GitStatusEntry
  /** Undefined while it is unknown. */
  sourceBranch: string | undefined
  canMerge: boolean
  /**
   * Without this callback, the button has no menu.
   */
  onMergeAndRemove?: ((seen: Seen) => void) | undefined
}

export function MergeIntoSourceButton({ review, status, sourceBranch, canMerge, onMergeAndRemove }: Props) {
  const { isMerging, actionPhase } = useGitReviewPanelState(review.storeKey)
  const andRemove = {
    id: 'merge-and-remove',
    label: t('Merge, then delete worktree and threads'),
    icon: Trash2,
    // The removal is passed as onMerged instead of being run here, so it depends on how the merge
    // turns out.
    run: () => mergeIntoSource(review, sourceBranch, { onMerged: onMergeAndRemove, removesWorktree: true }),
  }
  return (
    <SplitButton
      main={{
        label: sourceBranch ? t('Merge into {branch}', { branch: sourceBranch }) : t('Merge into source'),
        icon: GitMerge,
        // The branch may still be undefined here, in which case the label just says "source".
        run: () => mergeIntoSource(review, sourceBranch),
      }}
      others={onMergeAndRemove ? [andRemove] : []}
      menuLabel={t('More ways to merge')}
      variant="secondary"
      isDisabled={!canMerge || actionPhase !== null}
      disabledReason={!canMerge && describeObstacle(status)}
      busyText={isMerging && t('Merging…')}
    />
  )
}

function describeObstacle(status: GitStatusEntry): string {
  // Checked first, because an unfinished merge can have uncommitted changes too, and the advice to
  // finish the merge is more specific.
  if (status.mergeInProgress) return t('Commit to finish the merge.')
  return hasUncommitted(status) ? t('Commit your changes first.') : t('There is nothing to merge.')
}
