import { GitMerge, Trash2 } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import type { Seen } from '../../runtime/connections/seenNow.ts'
import { mergeIntoSource } from '../actions/merges.ts'
import type { Review } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { SplitButton } from './SplitButton.tsx'

type Props = { review: Review; branch: string; onMergeAndRemove?: ((seen: Seen) => void) | undefined }

export function MergeIntoSourceButton({ review, branch, onMergeAndRemove }: Props) {
  const { isMerging, actionPhase } = useGitReviewPanelState(review.storeKey)
  const andRemove = {
    id: 'merge-and-remove',
    label: t('Merge, then delete worktree and threads'),
    icon: Trash2,
    run: () => mergeIntoSource(review, branch, { onMerged: onMergeAndRemove, removesWorktree: true }),
  }
  return (
    <SplitButton
      main={{
        label: t('Merge into {branch}', { branch }),
        icon: GitMerge,
        run: () => mergeIntoSource(review, branch),
      }}
      others={onMergeAndRemove ? [andRemove] : []}
      menuLabel={t('More ways to merge')}
      variant="secondary"
      isDisabled={actionPhase !== null}
      busyText={isMerging && t('Merging…')}
    />
  )
}
