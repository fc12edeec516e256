import { useEffect } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { announce } from '../../frame/util/announce.ts'
import { stopWriting } from '../actions/stopWriting.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { useGitReviewPanelState } from '../useGitReviewActionStore.ts'

/** Offers to stop an agent that takes long to write a commit message or the texts of a pull request. */
export function SlowWriterNotice({ review }: { review: ReviewTarget }) {
  const { offersToStop } = useGitReviewPanelState(review.storeKey)
  const text = t('The agent is still writing. You can stop it and write the text yourself.')
  useEffect(() => {
    if (offersToStop) announce(text)
  }, [offersToStop, text])
  if (!offersToStop) return null
  return (
    <div className="flex items-center gap-2 text-xs text-muted">
      <p className="min-w-0 flex-1">{text}</p>
      <Button size="sm" variant="secondary" onPress={() => stopWriting(review)}>
        {t('Stop')}
      </Button>
    </div>
  )
}
