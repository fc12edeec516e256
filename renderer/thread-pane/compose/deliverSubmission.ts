import { create } from 'zustand'
import type { ClientContextCapture } from '../../composer/clientContextCapture.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ClientContext, MessageAnswer } from '../../contracts/records/threads/threadInput.ts'
import {
  createClientSubmission,
  dispatchClientSubmission,
  discardClientSubmission,
  type PreparedSubmission,
  retireClientSubmission,
  settleClientSubmission,
} from '../../threads/submissions/send.ts'
import { keepTextOfThread } from '../../threads/submissions/keepTextOfGone.ts'
import { stageSubmissionAttachments } from '../../threads/submissions/staging.ts'
import { submissionMessageId } from '../../threads/submissions/submissionRecord.ts'
import { waitForClientSubmission } from '../../threads/submissions/waitForClientSubmission.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { isResumableSendError } from '../../runtime/client/errors.ts'
import { noteFailedCall, withdrawReports } from '../../runtime/failureReports.ts'
import { yieldToOtherWork } from '../../runtime/yieldToOtherWork.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import {
  type DraftContent,
  draftContentAfter,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { getThread } from '../../state/selectors/records.ts'
import { trackThreadInputSubmitted } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { type InputOutcome, outcomeOf } from '../../threads/actions/input/deliverThreadInput.ts'
import { composerLine, inSendOrder, isSending } from '../../threads/actions/input/inSendOrder.ts'
import { insertSendUserMessage, type OptimisticInput } from '../../threads/actions/input/optimisticInputs.ts'
import { captureFilesAhead, sendPromptToThread } from '../../threads/actions/input/sendPromptToThread.ts'
import {
  queueThreadFollowUp,
  setThreadPendingSteer,
} from '../../threads/actions/input/stageForRunningAgent.ts'
import type { SubmitInput } from '../pane/paneProps.ts'
import { answerByMessage } from '../requests/answerByMessage.ts'
import { offerUnreadMessage } from '../docks/unreadMessage.ts'
import { askInSideChat } from '../side-chat/askInSideChat.ts'
import { onceTold, showDeparting } from './departingMessages.ts'
import { fateOfWaiting, holdLaterMessages, isHeldBack, requireEarlierArrived } from './laterMessages.ts'
import { wasBegunBefore } from './messageBeginnings.ts'
import { learnMessageFate, type MessageFate, messageFate, removeOwnMessage } from './messageFate.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/*
 * From the press of Enter on, what the user wrote is in exactly one place: with the host, in the thread's draft, which
 * its composer follows, or in the submission's record, which the recovery notice offers.
 */

export type SubmitIntent = 'send' | 'steer' | 'queue' | 'side-chat'

export type DeliveryContext = {
  thread: Thread
  /** Empties what the composer shows, at once. The stored draft goes only when the record holds the text. */
  clearComposer: () => void
  /** A terminal's message has arrived, and nothing new was written meanwhile. */
  onSubmitSuccess?: (() => void) | undefined
  /** Runs before anything is sent. */
  prepareInput?: (() => Promise<void>) | undefined
  onSubmitInput?: SubmitInput | undefined
  captureClientContext?: ClientContextCapture | undefined
}

type Message = { content: DraftContent; intent: SubmitIntent; prompt: string; segments: PromptSegment[] }

/** What there was when the user sent it. */
type Press = {
  at: number
  request: RuntimeRequest | undefined
  clientContext: Promise<ClientContext | undefined> | undefined
}

/** How far a delivery got. */
type Progress = {
  submission?: PreparedSubmission
  shown?: OptimisticInput | undefined
}

const useUnderWay = create<Readonly<Record<string, number>>>()(() => ({}))
const countUnderWay = (threadId: string, step: number) =>
  useUnderWay.setState((counts) => ({ [threadId]: (counts[threadId] ?? 0) + step }))

/** Also for a composer that was mounted after the send began. */
export const useIsSubmitting = (threadId: string): boolean =>
  useUnderWay((counts) => Boolean(counts[threadId]))

/** Says itself what failed, and never rejects. */
export async function deliverSubmission(message: Message, context: DeliveryContext): Promise<void> {
  const { thread } = context
  const { content, intent, prompt, segments } = message
  const progress: Progress = {}
  const press = { at: performance.now(), request: answerableRequestOf(thread.id) }
  countUnderWay(thread.id, 1)
  const recorded = createClientSubmission({
    kind: 'thread',
    ownerId: thread.id,
    target: thread,
    content,
    segments,
    intent,
    configuration: { config: thread.config },
    leavesAtOnce: leavesAtOnce(message, thread),
  })
  const clientContext = context.captureClientContext?.()
  ignoreFailure(Promise.all([recorded, clientContext])) // Raised where they are awaited.
  if (clearsAtOnce(thread)) context.clearComposer()
  let endDeparting: () => void = () => undefined
  if (clearsAtOnce(thread) && intent !== 'side-chat')
    useAppStore.getState().requestChatScrollToPrompt(thread.id, intent === 'queue')

  try {
    const onRecord = recorded.then((submission) => {
      if (clearsAtOnce(thread)) dropDraft(thread.id, content)
      if (clearsAtOnce(thread) && intent !== 'side-chat') {
        const id = submissionMessageId(submission.id)
        endDeparting = showDeparting(thread.id, { id, prompt, segments, stagedAt: Date.now() })
      }
      return (progress.submission = submission)
    })
    ignoreFailure(onRecord)
    // Its place in the line is taken now: a later message may be on record, or have its files uploaded, sooner.
    const handedOver = await inSendOrder(composerLine(thread.id), async () => {
      const outcome = await dispatch(message, context, await onRecord, progress, { ...press, clientContext })
      if (outcome.kind === 'uncertain') holdLaterMessages(thread.id, fateOf(message, thread.id, progress))
      return outcome
    })
    const submission = await onRecord
    const waits = intent === 'steer' || intent === 'queue'
    if (waits && handedOver.kind === 'accepted') {
      onceTold(thread.id, submissionMessageId(submission.id), endDeparting)
      endDeparting = () => undefined
    } else endDeparting()
    // The side chat sends the message from its own window or panel, and settles the record.
    const isElsewhere = intent === 'side-chat' && handedOver.kind === 'accepted'
    const outcome = isElsewhere ? await outcomeOf(waitForClientSubmission(submission.id)) : handedOver
    if (outcome.kind !== 'accepted') return await recover(outcome, submission, content, thread, progress)
    withdrawReports(messageTo(thread.id))
    await retire(thread.id, submission)
    if (!clearsAtOnce(thread)) keepAddition(thread.id, content)
    offerUnreadMessage(thread.id, thread.errorMessage, prompt)
    if (!clearsAtOnce(thread) && !useAppStore.getState().threadDraftContents[thread.id])
      context.onSubmitSuccess?.()
  } catch (error) {
    // Nothing was sent.
    reportFailedMessage(error, thread.id)
    progress.shown?.abortBeforeDispatch()
    await giveBack(content, thread, progress).catch(reportCommandFailure)
  } finally {
    endDeparting()
    countUnderWay(thread.id, -1)
  }
}

/** What was said of one message isn't true any more once the thread has the next, whatever that says. */
const messageTo = (threadId: string) => ({ name: 'message', args: [threadId] })

function reportFailedMessage(error: unknown, threadId: string): void {
  noteFailedCall(error, messageTo(threadId))
  reportCommandFailure(error)
}

/** A terminal shows nothing of a message until it has arrived, so its composer keeps it so long. */
const clearsAtOnce = ({ presentationMode }: Thread) => presentationMode === 'gui'

const hasFiles = (segments: PromptSegment[]) => segments.some(({ kind }) => kind === 'attachment')

/** What waits for an earlier message is known not to have been sent. Nobody can ask a host for a side question. */
const leavesAtOnce = ({ intent, segments }: Message, thread: Thread): boolean =>
  clearsAtOnce(thread) &&
  intent !== 'side-chat' &&
  !hasFiles(segments) &&
  !isHeldBack(thread.id) &&
  !isSending(composerLine(thread.id))

async function dispatch(
  { intent, prompt, segments: asTyped }: Message,
  { thread, prepareInput, onSubmitInput }: DeliveryContext,
  submission: PreparedSubmission,
  progress: Progress,
  press: Press,
): Promise<InputOutcome> {
  await prepareInput?.()
  const itemId = submissionMessageId(submission.id)
  let filesCaptured: Promise<void> | undefined
  if (intent === 'send' && !onSubmitInput) {
    if (clearsAtOnce(thread) && !hasFiles(asTyped) && !isHeldBack(thread.id))
      filesCaptured = captureFilesAhead(thread.id, itemId)
    // Drawing the message would keep the call from leaving.
    if (filesCaptured) await yieldToOtherWork()
    progress.shown = insertSendUserMessage(thread, prompt, asTyped, { itemId })
  }
  const clientContext = await press.clientContext
  const segments = await stageSubmissionAttachments(
    thread,
    submission.segments,
    `draft-${submission.id}`,
    submission.isTargetCurrent,
  )
  await requireEarlierArrived(thread.id, press.at)

  async function send(answers?: MessageAnswer): Promise<InputOutcome> {
    const { shown } = progress
    const outcome = await (onSubmitInput
      ? outcomeOf(onSubmitInput(prompt, segments))
      : sendPromptToThread(thread.id, prompt, segments, {
          clientContext,
          shown,
          filesCaptured,
          sentTo: thread,
          answers,
        }))
    if (outcome.kind === 'accepted') shown?.releaseUnconsumed()
    return outcome
  }
  /** Where the agent has ended meanwhile, perhaps with its host, the message starts it again as any other would. */
  async function handToAgentAtWork(handOver: () => Promise<void>): Promise<InputOutcome> {
    const outcome = await outcomeOf(handOver())
    if (outcome.kind !== 'refused' || !isResumableSendError(outcome.error)) return outcome
    if (!onSubmitInput) progress.shown = insertSendUserMessage(thread, prompt, segments, { itemId })
    return send()
  }

  return dispatchClientSubmission(submission, async () => {
    switch (intent) {
      case 'send':
        return answerByMessage(thread, press.request, intent, send)
      case 'steer':
        return answerByMessage(thread, press.request, intent, (answers) =>
          handToAgentAtWork(async () => {
            await setThreadPendingSteer(thread, prompt, segments, clientContext, itemId, answers)
            trackThreadInputSubmitted(thread, prompt, segments, 'pending_steer')
          }),
        )
      case 'queue':
        return handToAgentAtWork(async () => {
          await queueThreadFollowUp(thread, prompt, segments, clientContext, itemId)
          trackThreadInputSubmitted(thread, prompt, segments, 'follow_up')
        })
      case 'side-chat':
        return outcomeOf(beginSideChat(thread.id, prompt, segments, submission.id))
    }
  })
}

async function fateOf(
  { intent }: Message,
  threadId: string,
  { submission, shown }: Progress,
): Promise<MessageFate | undefined> {
  if (shown) return new Promise((resolve) => learnMessageFate(shown, resolve))
  const waits = intent === 'steer' || intent === 'queue'
  return waits && submission ? fateOfWaiting(threadId, submission.id) : undefined
}

async function beginSideChat(...message: Parameters<typeof askInSideChat>): Promise<void> {
  if (!(await askInSideChat(...message))) throw new Error(t("The side chat couldn't be opened."))
}

const openRequestOf = (threadId: string) => useAppStore.getState().runtimeRequestsByThread[threadId]?.[0]

const UNREAD_MS = 1000

/** What a message can be an answer to: not what the agent asked while it was being written, or just before. */
function answerableRequestOf(threadId: string): RuntimeRequest | undefined {
  const request = openRequestOf(threadId)
  const askedAt = Date.parse(request?.receivedAt ?? '')
  return Date.now() - askedAt < UNREAD_MS || wasBegunBefore(threadId, askedAt) ? undefined : request
}

/** The message has arrived: a failure here must not bring it back. */
async function retire(threadId: string, submission: PreparedSubmission): Promise<void> {
  await retireClientSubmission(submission, () =>
    useAppStore.getState().clearThreadDraftContent(threadId),
  ).catch(showFailure)
}

async function recover(
  { kind, error }: Exclude<InputOutcome, { kind: 'accepted' }>,
  submission: PreparedSubmission,
  content: DraftContent,
  thread: Thread,
  progress: Progress,
): Promise<void> {
  const { shown } = progress
  const threadId = thread.id
  reportFailedMessage(error, threadId)
  // The host has the message, and failed afterwards.
  if (shown && messageFate(shown) === 'arrived') return retire(threadId, submission)
  if (kind === 'refused') return giveBack(content, thread, progress).catch(reportCommandFailure)

  // Back in the composer, one more Enter could send it twice.
  dropDraft(threadId, content)
  if (shown)
    learnMessageFate(shown, (fate) => {
      if (fate === 'arrived') return void retire(threadId, submission)
      // Meanwhile nobody is offered the text a second time.
      countUnderWay(threadId, 1)
      giveBack(content, thread, progress)
        .catch(reportCommandFailure)
        .finally(() => countUnderWay(threadId, -1))
    })
}

/** Of a message that no host has. */
async function giveBack(
  content: DraftContent,
  thread: Thread,
  { submission, shown }: Progress,
): Promise<void> {
  const threadId = thread.id
  if (shown) removeOwnMessage(shown)
  const { threadDraftContents, saveThreadDraftContent } = useAppStore.getState()
  const draft = threadDraftContents[threadId]
  if (submission && draft && !isSameData(draft, content))
    return settleClientSubmission(submission.id, 'failed')
  // Without a record, the text has no other place than beside what was typed since. A copy, for the composer to notice.
  saveThreadDraftContent(threadId, { ...mergeDraftContent(content, draft ?? emptyDraft) })
  await discardClientSubmission(submission?.id)
  // Deleted while the message was on its way, the thread has no composer to show it.
  if (!getThread(threadId)) keepTextOfThread(threadId, thread)
}

function dropDraft(threadId: string, content: DraftContent): void {
  const { threadDraftContents, clearThreadDraftContent } = useAppStore.getState()
  if (isSameData(threadDraftContents[threadId], content)) clearThreadDraftContent(threadId)
}

/** Whoever writes on before a message has arrived has not written that one again. */
function keepAddition(threadId: string, sent: DraftContent): void {
  const { threadDraftContents, saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
  const draft = threadDraftContents[threadId]
  const added = draft && draftContentAfter(sent, draft)
  if (!added) return
  if (isEmptyDraft(added)) clearThreadDraftContent(threadId)
  else saveThreadDraftContent(threadId, added)
}
