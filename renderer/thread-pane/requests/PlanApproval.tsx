import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { ClipboardList, FileText, MessageSquareText } from 'lucide-react'
import { Suspense, useState } from 'react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { MarkdownOrPlainText } from '../../timeline/markdown/MarkdownOrPlainText.tsx'
import { ThreadDockCountBadge } from '../docks/kit/ThreadDockHeader.tsx'
import { ApprovalOptionBar } from './ApprovalOptionBar.tsx'
import { useLatestPlan } from './planReview/useLatestPlan.ts'
import { clearPlanReviewNotes, usePlanReviewNotes } from './planReview/usePlanReviewNotes.ts'
import { RequestBlock } from './RequestBlock.tsx'
import { isModeChangingPlanAnswer, planFeedbackOption, type ReadRequest } from './requestReaders.ts'

const PlanReview = createDeferredComponent(
  async () => (await import('./planReview/PlanReview.tsx')).PlanReview,
)

export type PlanApprovalActions = {
  /** Called before the answer is sent. Its effect isn't undone if sending fails. */
  onPlanApproved?: (optionId: string) => void
  onOpenPlanFile?: ((path: string) => void) | undefined
  onSubmitPlanFeedback?: (prompt: string) => Promise<void>
}

type Props = PlanApprovalActions & {
  threadId: string
  requestId: string
  request: ReadRequest & { kind: 'plan' }
  isDisabled: boolean
  /** Resolves to whether the host accepted the answer. */
  onChoose: (optionId: string) => Promise<boolean>
}

export function PlanApproval(props: Props) {
  const { threadId, request, isDisabled, onChoose, onOpenPlanFile, onSubmitPlanFeedback } = props
  const { planFilePath } = request
  const plan = useLatestPlan(threadId, request.plan, planFilePath)
  const review = usePlanReviewNotes(threadId, props.requestId, plan)
  const [isReviewing, setIsReviewing] = useState(false)
  const feedbackOption = planFeedbackOption(request)

  function handleChoose(optionId: string) {
    if (isModeChangingPlanAnswer(optionId)) props.onPlanApproved?.(optionId)
    void onChoose(optionId)
  }

  async function sendFeedback(prompt: string) {
    setIsReviewing(false)
    if (!feedbackOption || !(await onChoose(feedbackOption.optionId))) return
    clearPlanReviewNotes(threadId, props.requestId)
    try {
      await onSubmitPlanFeedback?.(prompt)
    } catch (error) {
      if (isOutcomeUncertainError(error)) return
      useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content: prompt }])
      showFailure(error)
    }
  }

  const details = (plan || planFilePath) && (
    <>
      {plan && <MarkdownOrPlainText text={plan} />}
      {planFilePath && <p className="font-mono wrap-anywhere text-muted">{planFilePath}</p>}
    </>
  )
  const leadingActions = (
    <>
      {onSubmitPlanFeedback && feedbackOption && plan && (
        <Button
          variant="ghost"
          className="mr-auto shrink-0"
          isDisabled={isDisabled}
          onPress={() => setIsReviewing(true)}
        >
          <MessageSquareText />
          {t('Review the plan')}
          {review.count > 0 && <ThreadDockCountBadge>{review.count}</ThreadDockCountBadge>}
        </Button>
      )}
      {planFilePath && onOpenPlanFile && (
        <Button
          variant="ghost"
          className="shrink-0"
          isDisabled={isDisabled}
          onPress={() => onOpenPlanFile(planFilePath)}
        >
          <FileText />
          {t('Open the plan file')}
        </Button>
      )}
    </>
  )
  return (
    <RequestBlock icon={ClipboardList} summary={request.summary} details={details}>
      <ApprovalOptionBar
        options={request.options}
        isDisabled={isDisabled}
        leadingActions={leadingActions}
        stacksWhenNarrow
        onChoose={handleChoose}
      />
      {isReviewing && (
        <Suspense>
          <PlanReview
            plan={review.plan}
            isDisabled={isDisabled}
            notes={review.notes}
            written={review.written}
            overall={review.overall}
            onNotesChange={review.setNotes}
            onWrittenChange={review.setWritten}
            onOverallChange={review.setOverall}
            onClose={() => setIsReviewing(false)}
            onSubmit={(prompt) => void sendFeedback(prompt)}
          />
        </Suspense>
      )}
    </RequestBlock>
  )
}
