/*
 * Lets the user write a review, choose a decision and send both with the drafts of comments on
 * lines. The text, the drafts and a record of the sent review are in a store under draftKey; the
 * decision and the error are local. submit stores the record, calls submitReview and then removes
 * what was sent. If the outcome stays unknown, the record remains, and the effect or the next
 * submit compares it with the conversation, so that a review that did arrive isn't sent again.
 */
import { Radio } from '@heroui/react/radio'
import { RadioGroup } from '@heroui/react/radio-group'
import { ClipboardCheck } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react'
import type { PrReviewDecision } from '../../../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../../../contracts/records/projects/location.ts'
import { isSameData } from '../../../../contracts/helpers/isSameData.ts'
import { askToConfirm } from '../../../../frame/controls/askToConfirm.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { FormError } from '../../../../frame/controls/FormError.tsx'
import { ResponsiveMenuSurface } from '../../../../frame/controls/ResponsiveMenuSurface.tsx'
import { TextArea } from '../../../../frame/controls/TextArea.tsx'
import { useResponsiveMenuMode } from '../../../../frame/controls/useResponsiveMenuMode.ts'
import { translateErrorMessage } from '../../../../frame/text/describeError.ts'
import { type Message, msg, t } from '../../../../frame/text/t.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../../../frame/toast/subjectFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { focusAtEnd } from '../../../../frame/util/focusAtEnd.ts'
import { isSubmitChord } from '../../../../frame/util/isComposing.ts'
import { RemoteRequestError } from '../../../../runtime/client/errors.ts'
import { MobileCircleButton } from '../../../../shell/phone/pageSlots.tsx'
import { pullRequestIsActive } from '../../../../state/git/pullRequests/badgeState.ts'
import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { isOutcomeUncertainError } from '../../../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { RELOADED_TIMEOUT_MS } from '../../actions/usePrActions.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails, usePrSummary } from '../../scope/usePrSummary.ts'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrPendingDraftsSummary } from './PrPendingDraftsSummary.tsx'
import { hasArrivedWhole, readConversation, submitReview } from './submitReview.ts'
import { closeUneditedComments } from './useOpenCommentStore.ts'
import {
  type PrDraftComment,
  type SentReview,
  usePrDraftComments,
  usePrDraftCommentStore,
} from './usePrDraftCommentStore.ts'

type Props = {
  projectLocation: ProjectLocation
  prNumber: number
  prKey: string
  cacheKey: string
  /**
   * Whether the user is the author. Authors can't approve or request changes, so they only get this form if
   * they have comments on lines.
   */
  isOwn: boolean
  triggerPresentation?: 'compact' | 'touch' | 'circle'
  triggerLabel?: string
  disabled?: boolean
  /**
   * Called after a successful send, but only if the same pull request is still shown.
   */
  onSubmitted: () => void
}

const DECISIONS: { id: PrReviewDecision; label: Message; description: Message }[] = [
  {
    id: 'comment',
    label: msg('Comment', 'decision of a review'),
    description: msg('Give feedback without a decision.'),
  },
  {
    id: 'approve',
    label: msg('Approve', 'decision of a review'),
    description: msg('The changes can be merged.'),
  },
  {
    id: 'request-changes',
    label: msg('Request changes'),
    description: msg('Something must change before the merge.'),
  },
]

/**
 * Exactly 100 drafts can be sent, and 101 block the form. Outdated drafts don't count, because
 * they aren't sent.
 */
const MAX_COMMENTS = 100
const NO_DRAFTS: readonly PrDraftComment[] = []

/** Sends the user's review, with their comments on lines. */
export function PrReviewSubmitControl(props: Props) {
  const { projectLocation, prNumber, prKey, cacheKey, isOwn, disabled = false, onSubmitted } = props
  const { scoped, headSha, draftKey, reload } = usePrScope()
  const { openFile } = usePrOverlayNavigation()
  const { mobile } = useResponsiveMenuMode()
  const summary = usePrSummary(prKey)
  const details = usePrDetails(cacheKey)
  const body = usePrDraftCommentStore((state) => state.bodies[draftKey] ?? '')
  const kept = usePrDraftComments(draftKey)
  const isSending = usePrDraftCommentStore((state) => state.sending.has(draftKey))
  // submit stores its record before the answer arrives, so a record counts as unconfirmed only
  // when no send is running. Without this check, the effect below could act on a send that is
  // still in progress.
  const unconfirmed = usePrDraftCommentStore(({ sending, sent }) =>
    sending.has(draftKey) ? undefined : sent[draftKey],
  )
  const { setBody, setSending, setSent, removeSent, removeOutdated } = usePrDraftCommentStore.getState()
  // Starts with the decision of an unconfirmed review, because submit compares the decision to
  // tell whether the user is only sending the same review again.
  const [decision, setDecision] = useState<PrReviewDecision>(unconfirmed?.decision ?? 'comment')
  const [isOpen, setOpen] = useState(false)
  const [error, setError] = useState({ text: '', headSha })

  // Without support for review drafts, the kept comments are ignored here but stay in the store.
  const all = scoped?.capabilities.reviewDrafts ? kept : NO_DRAFTS
  // A draft written on head "a" becomes outdated once the page shows head "b". The two groups
  // never overlap, and together they contain every draft in all.
  const drafts = all.filter((draft) => draft.headSha === headSha)
  const outdated = all.filter((draft) => !drafts.includes(draft))
  // Before the source is known, all three decisions are offered. A known source that lists no
  // decisions offers none, which disables the trigger.
  const known = details?.source
    ? (details.source.capabilities.reviewDecisions ?? [])
    : DECISIONS.map(({ id }) => id)
  const offered = isOwn ? known.filter((id) => id === 'comment') : known
  // An undefined summary is accepted as not loaded yet, but null isn't. The details must match the
  // number and the source of the summary, so that the form doesn't send while the data of another
  // pull request is shown.
  const isCurrent =
    !disabled &&
    summary !== null &&
    (summary === undefined || summary.number === prNumber) &&
    details?.number === prNumber &&
    prSourceKey(details.source) === prSourceKey(summary?.source)
  // Requesting changes needs text even if there are comments on lines. A plain comment needs it
  // only without them, and an approval doesn't need it.
  const needsBody = decision === 'request-changes' || (decision === 'comment' && drafts.length === 0)
  const tooMany = drafts.length > MAX_COMMENTS
  // Drafts require a scope and a head commit, because submitReview sends comments on lines only
  // together with a commit. Text of only spaces counts as empty.
  const canSend =
    isCurrent &&
    !isSending &&
    offered.includes(decision) &&
    !tooMany &&
    (body.trim() !== '' || !needsBody) &&
    (drafts.length === 0 || Boolean(scoped && headSha))

  /** Deletes the drafts that were sent, but keeps comments that were changed in the meantime. */
  function forget(sent: SentReview): void {
    removeSent(draftKey, sent.drafts)
    closeUneditedComments(draftKey, sent.drafts)
    if (body === sent.body) setBody(draftKey, '')
    setSent(draftKey, undefined)
  }
  // An effect event sees the latest state, so the effect below depends only on the record and the
  // details, and typing doesn't start another check.
  const forgetIfArrived = useEffectEvent(() => {
    if (!unconfirmed || !details || !hasArrivedWhole(unconfirmed, details, scoped ?? details.source)) return
    forget(unconfirmed)
    // Reset the decision, or the next review would approve as well.
    setDecision('comment')
  })
  // Waits for a timer, and the cleanup cancels it if the record or the details change first, so an
  // outdated pair isn't checked.
  useEffect(() => {
    const timer = setTimeout(forgetIfArrived)
    return () => clearTimeout(timer)
  }, [unconfirmed, details])

  // Must come after the hooks, because React needs the same hooks in every render. An author with
  // only outdated drafts still gets the form, and so does a user whose summary hasn't loaded.
  if ((isOwn && all.length === 0) || (summary && !pullRequestIsActive(summary.state))) return null

  async function submit(): Promise<void> {
    const source = details?.source
    // Reads the store directly, because the values of this render may be out of date after a wait.
    // A missing entry (undefined) counts as still shown, but null doesn't.
    const isStillShown = () => {
      const now = useGitStatusStore.getState().prData[prKey]
      return (
        now === undefined || (now?.number === prNumber && prSourceKey(now.source) === prSourceKey(source))
      )
    }
    // Ctrl+Enter or ⌘+Enter gets here without the Send button, so its disabled state isn't enough
    // to stop an invalid review.
    if (!canSend || !isStillShown()) return
    // Comments on older commits can't be sent, so ask whether to leave them out. The user may not expect
    // that, because new commits can appear just before the click.
    if (outdated.length > 0 && !(await askToLeaveOut())) return
    // The user may have moved on while the question was open. Nothing is marked as sending yet, so
    // there is nothing to undo.
    if (!isStillShown()) return
    // Disables the form and also hides the record from the effect until the finally block runs.
    setSending(draftKey, true)
    setError({ text: '', headSha })
    clearSubjectFailure(`review ${draftKey}`)
    try {
      const on = { projectLocation, prNumber }
      const from = scoped ?? source
      // If an earlier review was sent without an answer, read the reviews again: it may have arrived in the
      // meantime.
      const now = unconfirmed ? await readConversation(on, from) : details
      // The ids of these reviews go into the new record as earlier, so that an old review with the
      // same text isn't mistaken for the new one.
      const known = now?.reviews ?? []
      // Set only if the unconfirmed review turns out to have arrived. Otherwise everything is sent
      // again.
      const said = unconfirmed && now && hasArrivedWhole(unconfirmed, now, from) ? unconfirmed : undefined
      if (said) forget(said)
      // If two of three drafts arrived with the earlier review, only the third is sent. A draft
      // that was edited since then differs from the sent one, so it is sent as well.
      const left = drafts.filter((draft) => !said?.drafts.some((one) => isSameData(one, draft)))
      // If the earlier review already has the same text, decision and drafts, nothing is sent and
      // the user just sees the success message.
      if (!said || left.length > 0 || body !== said.body || decision !== said.decision) {
        const review = { decision, body, drafts: left, earlier: known.map(({ id }) => ({ id })) }
        // Stored before the request, so that there is something to compare with if the answer gets
        // lost.
        setSent(draftKey, review)
        await submitReview({ ...review, on, source: from, headSha }).catch((failure: unknown) => {
          // After a definite failure nothing arrived, so the record is dropped. After an uncertain
          // one it stays for the next check.
          if (!isOutcomeUncertainError(failure)) setSent(draftKey, undefined)
          throw failure
        })
        forget(review)
      }
      // The sent drafts are already removed at this point, so returning here skips only the
      // message, the reset of the form and the callback.
      if (!isStillShown()) return
      toast.success(sentText(decision, drafts.length > 0))
      setOpen(false)
      setDecision('comment')
      onSubmitted()
    } catch (failure) {
      // An error for a pull request that is no longer shown would appear in the wrong place.
      if (!isStillShown()) return
      const text = translateErrorMessage(failure)
      setError({ text, headSha })
      const isOfOldHead =
        failure instanceof RemoteRequestError && failure.code === 'forge_review_head_changed'
      showSubjectFailure(
        `review ${draftKey}`,
        text,
        isOfOldHead ? { timeout: RELOADED_TIMEOUT_MS } : undefined,
      )
      // Show the new commits, because the host would refuse every retry until then.
      if (isOfOldHead) reload()
    } finally {
      // Also runs after the early returns inside try and catch, so the form can't stay locked.
      setSending(draftKey, false)
    }
  }

  /**
   * Sends the review on Ctrl+Enter or ⌘+Enter from anywhere in the form. This includes the radio buttons for
   * the decision, which most users press last. Other buttons handle Enter themselves.
   */
  function submitByKey(event: KeyboardEvent): void {
    if (!isSubmitChord(event) || (event.target as Element).closest('button')) return
    event.preventDefault()
    event.stopPropagation()
    void submit()
  }

  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={t('Your review')}
      placement="bottom end"
      contentClassName="w-[min(340px,100vw-2rem)]"
      dialogClassName="flex flex-col p-0"
      trigger={
        <Trigger
          {...props}
          isDisabled={!isCurrent || offered.length === 0}
          count={drafts.length}
          onPress={mobile ? () => setOpen(true) : undefined}
        />
      }
    >
      <div
        className="flex min-h-0 flex-col"
        // Listen in the capture phase, because the radio buttons for the decision stop the event.
        onKeyDownCapture={submitByKey}
      >
        <div className="flex min-h-0 flex-col gap-3 overflow-y-auto p-4 *:shrink-0">
          {!mobile && <h2 className="text-sm font-semibold">{t('Your review')}</h2>}
          <PrPendingDraftsSummary
            drafts={drafts}
            outdated={outdated}
            tooMany={tooMany}
            isDisabled={isSending}
            onOpen={({ path, side, line }) => {
              setOpen(false)
              // Only a comment on the RIGHT side passes its line. Others open the file without
              // one.
              openFile(path, side === 'RIGHT' ? line : undefined)
            }}
            onDiscardOutdated={() => headSha && removeOutdated(draftKey, headSha)}
          />
          <TextArea
            fullWidth
            ref={mobile ? undefined : focusAtEnd}
            data-writes-on
            rows={4}
            className="resize-y"
            aria-label={t('What do you think of the changes?')}
            placeholder={t('What do you think of the changes?')}
            disabled={isSending}
            value={body}
            onChange={({ target }) => setBody(draftKey, target.value)}
          />
          <RadioGroup
            aria-label={t('Decision')}
            value={decision}
            onChange={(value) => setDecision(value as PrReviewDecision)}
          >
            {DECISIONS.map(({ id, label, description }) => (
              <Radio key={id} value={id} isDisabled={!offered.includes(id)}>
                <Radio.Content className="items-start">
                  <Radio.Control className="mt-0.5">
                    <Radio.Indicator />
                  </Radio.Control>
                  <span className="flex flex-col text-sm">
                    {t(label)}
                    <span className="text-xs text-muted">{t(description)}</span>
                  </span>
                </Radio.Content>
              </Radio>
            ))}
          </RadioGroup>
          {decision === 'request-changes' && body.trim() === '' && (
            <p role="status" className="text-xs text-warning">
              {t('forge.bodyRequired')}
            </p>
          )}
          {/* An error about new commits no longer applies once the page shows them. */}
          <FormError text={error.headSha === headSha ? error.text : ''} />
        </div>
        <div className="flex shrink-0 flex-wrap justify-end gap-2 px-4 pb-4">
          <Button variant="ghost" isDisabled={isSending} onPress={() => setOpen(false)}>
            {t('Cancel')}
          </Button>
          <Button isPending={isSending} isDisabled={!canSend} onPress={() => void submit()}>
            {t('Send review')}
          </Button>
        </div>
      </div>
    </ResponsiveMenuSurface>
  )
}

const askToLeaveOut = (): Promise<boolean> =>
  askToConfirm({
    title: t('Send without your older comments?'),
    body: t(
      "There are new commits since you commented on lines, so those comments won't be sent. Copy them first if you want to write them again.",
    ),
    confirmLabel: t('Send review'),
    confirmVariant: 'primary',
  })

/**
 * Mentions the comments only for a plain comment: an approval with comments on lines still says
 * "Approved".
 */
function sentText(decision: PrReviewDecision, hasComments: boolean): string {
  if (decision === 'approve') return t('Approved')
  if (decision === 'request-changes') return t('Changes requested')
  return hasComments ? t('Review sent with its comments') : t('Review sent')
}

type TriggerProps = Pick<Props, 'triggerPresentation' | 'triggerLabel'> & {
  isDisabled: boolean
  count: number
  /**
   * Defined only in mobile mode, where pressing the trigger opens the form through setOpen.
   */
  onPress: (() => void) | undefined
}

/**
 * Draws the trigger as a round button with a badge, a wide button for touch, or a small one by
 * default. The count appears only above 0, and it leaves out outdated drafts.
 */
function Trigger({
  triggerPresentation = 'compact',
  triggerLabel = t('Review'),
  isDisabled,
  count,
  onPress,
}: TriggerProps) {
  if (triggerPresentation === 'circle') {
    return (
      <span className="relative">
        <MobileCircleButton aria-label={triggerLabel} isDisabled={isDisabled} onPress={onPress}>
          <ClipboardCheck />
        </MobileCircleButton>
        {count > 0 && (
          <span className="pointer-events-none absolute -end-0.5 -top-0.5 grid h-4 min-w-4 place-items-center rounded-full bg-accent px-1 text-2xs text-accent-foreground">
            {count}
          </span>
        )}
      </span>
    )
  }
  const isTouch = triggerPresentation === 'touch'
  return (
    <Button size={isTouch ? 'lg' : 'sm'} fullWidth={isTouch} isDisabled={isDisabled} onPress={onPress}>
      <ClipboardCheck />
      {triggerLabel}
      {count > 0 && <span className="tabular-nums opacity-80">{count}</span>}
    </Button>
  )
}
