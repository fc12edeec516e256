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
import { keepTextOfThread } from '../../threads/submissions/keepTextOfRemoved.ts'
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
import { onceReported, showDeparting } from './departingMessages.ts'
import { fateOfStagedMessage, holdLaterMessages, isHeldBack, requireEarlierArrived } from './laterMessages.ts'
import { wasBegunBefore } from './messageBeginnings.ts'
import { whenMessageFateKnown, type MessageFate, messageFate, removeOwnMessage } from './messageFate.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

/* Once the user has pressed Enter, the text is in exactly one place: on the host, in the draft that the
 * composer shows, or in a stored copy, which a notice above the composer offers if the message gets lost. */

export type SubmitIntent = 'send' | 'steer' | 'queue' | 'side-chat'

export type DeliveryContext = {
  thread: Thread
  /**
   * Clears the composer at once. The stored draft is deleted only when there is a stored copy of the message.
   */
  clearComposer: () => void
  /**
   * Called when a message to a terminal has arrived, unless the user has written something new in the
   * meantime.
   */
  onSubmitSuccess?: (() => void) | undefined
  /** Called before anything is sent. */
  prepareInput?: (() => Promise<void>) | undefined
  onSubmitInput?: SubmitInput | undefined
  captureClientContext?: ClientContextCapture | undefined
}

type Message = { content: DraftContent; intent: SubmitIntent; prompt: string; segments: PromptSegment[] }

/** The state at the moment when the user sent the message. */
type Press = {
  at: number
  request: RuntimeRequest | undefined
  clientContext: Promise<ClientContext | undefined> | undefined
}

/**
 * What has been created so far for a message that is being sent: its stored copy, and its item in the
 * conversation.
 */
type Progress = {
  submission?: PreparedSubmission
  shown?: OptimisticInput | undefined
}

const useUnderWay = create<Readonly<Record<string, number>>>()(() => ({}))
const countUnderWay = (threadId: string, step: number) =>
  useUnderWay.setState((counts) => ({ [threadId]: (counts[threadId] ?? 0) + step }))

/** Whether a message is being sent to the thread, even if the composer was mounted after that began. */
export const useIsSubmitting = (threadId: string): boolean =>
  useUnderWay((counts) => Boolean(counts[threadId]))

/** Shows errors itself, and never rejects. */
export async function sendFromComposer(message: Message, context: DeliveryContext): Promise<void> {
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
  ignoreFailure(Promise.all([recorded, clientContext])) // Their errors are handled where they are awaited.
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
    // Take a place in the sending order now, because a later message may be stored or have its files uploaded
    // sooner.
    const handedOver = await inSendOrder(composerLine(thread.id), async () => {
      const outcome = await prepareAndSend(message, context, await onRecord, progress, {
        ...press,
        clientContext,
      })
      if (outcome.kind === 'uncertain') holdLaterMessages(thread.id, fateOf(message, thread.id, progress))
      return outcome
    })
    const submission = await onRecord
    const waits = intent === 'steer' || intent === 'queue'
    if (waits && handedOver.kind === 'accepted') {
      onceReported(thread.id, submissionMessageId(submission.id), endDeparting)
      endDeparting = () => undefined
    } else endDeparting()
    // Another window or panel sends the message of a side chat, and then adds the outcome to the stored copy.
    // Wait for that outcome.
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
    // An error up to this point means that nothing was sent.
    reportUnsentMessage(error, thread.id)
    progress.shown?.abortBeforeDispatch()
    await giveBack(content, thread, progress).catch(reportCommandFailure)
  } finally {
    endDeparting()
    countUnderWay(thread.id, -1)
  }
}

/**
 * Identifies the notices about a thread's failed message. They are withdrawn once the thread has the next
 * message, whatever its text.
 */
const messageTo = (threadId: string) => ({ name: 'message', args: [threadId] })

/** Says why a message returns to the composer. The notice stays until the thread gets its next message. */
function reportUnsentMessage(error: unknown, threadId: string): void {
  noteFailedCall(error, messageTo(threadId))
  reportCommandFailure(error, { title: t("Your message wasn't sent.") })
}

/** A terminal shows nothing of a message until it has arrived, so its composer keeps the text until then. */
const clearsAtOnce = ({ presentationMode }: Thread) => presentationMode === 'gui'

const hasFiles = (segments: PromptSegment[]) => segments.some(({ kind }) => kind === 'attachment')

/**
 * Whether the message is sent to the host right away. Its stored copy then says from the start that the host
 * may have it. False if the message has to wait for its files or for an earlier message. Also false for side
 * chats, because no host can be asked about their messages.
 */
const leavesAtOnce = ({ intent, segments }: Message, thread: Thread): boolean =>
  clearsAtOnce(thread) &&
  intent !== 'side-chat' &&
  !hasFiles(segments) &&
  !isHeldBack(thread.id) &&
  !isSending(composerLine(thread.id))

async function prepareAndSend(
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
    // Let the request to the host leave first, because rendering the message would delay it.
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
  /**
   * Passes the message to the running agent. If the agent has ended in the meantime, starts it again with the
   * message.
   */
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
  if (shown) return new Promise((resolve) => whenMessageFateKnown(shown, resolve))
  const waits = intent === 'steer' || intent === 'queue'
  return waits && submission ? fateOfStagedMessage(threadId, submission.id) : undefined
}

async function beginSideChat(...message: Parameters<typeof askInSideChat>): Promise<void> {
  if (!(await askInSideChat(...message))) throw new Error(t("The side chat couldn't be opened."))
}

const openRequestOf = (threadId: string) => useAppStore.getState().runtimeRequestsByThread[threadId]?.[0]

const UNREAD_MS = 1000

/**
 * Returns the agent's request if the message can be an answer to it. Leaves out a request that appeared while
 * the user was writing, or just before the message was sent, because the user may not have seen it.
 */
function answerableRequestOf(threadId: string): RuntimeRequest | undefined {
  const request = openRequestOf(threadId)
  const askedAt = Date.parse(request?.receivedAt ?? '')
  return Date.now() - askedAt < UNREAD_MS || wasBegunBefore(threadId, askedAt) ? undefined : request
}

/**
 * Deletes the stored copy of a message that has arrived. Errors are shown, but not thrown, because the text
 * must not return to the composer.
 */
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
  const hasArrived = shown && messageFate(shown) === 'arrived'
  if (kind === 'refused' && !hasArrived) {
    reportUnsentMessage(error, threadId)
    return giveBack(content, thread, progress).catch(reportCommandFailure)
  }
  noteFailedCall(error, messageTo(threadId))
  reportCommandFailure(error)
  // The host has received the message, and failed afterwards, so don't return the text to the composer.
  if (hasArrived) return retire(threadId, submission)

  // Remove the text from the composer, because pressing Enter again could send it twice.
  dropDraft(threadId, content)
  if (shown)
    whenMessageFateKnown(shown, (fate) => {
      if (fate === 'arrived') return void retire(threadId, submission)
      // Until the text is back in the composer, hide the notice that offers unsent messages, because it would
      // offer the same text.
      countUnderWay(threadId, 1)
      reportUnsentMessage(new Error(t('The connection was lost before it reached the host.')), threadId)
      giveBack(content, thread, progress)
        .catch(reportCommandFailure)
        .finally(() => countUnderWay(threadId, -1))
    })
}

/** Gives the text of a message back to the user, because no host has it. */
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
  // Put the text back into the composer. If the user has typed something since, and there is no stored copy
  // to offer, keep both. Save a new object, so that the composer notices the change.
  saveThreadDraftContent(threadId, { ...mergeDraftContent(content, draft ?? emptyDraft) })
  await discardClientSubmission(submission?.id)
  // If the thread was deleted in the meantime, it has no composer, so offer the text where new threads begin.
  if (!getThread(threadId)) keepTextOfThread(threadId, thread)
}

function dropDraft(threadId: string, content: DraftContent): void {
  const { threadDraftContents, clearThreadDraftContent } = useAppStore.getState()
  if (isSameData(threadDraftContents[threadId], content)) clearThreadDraftContent(threadId)
}

/** Removes the sent text from the draft, and keeps what the user has added since. */
function keepAddition(threadId: string, sent: DraftContent): void {
  const { threadDraftContents, saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
  const draft = threadDraftContents[threadId]
  const added = draft && draftContentAfter(sent, draft)
  if (!added) return
  if (isEmptyDraft(added)) clearThreadDraftContent(threadId)
  else saveThreadDraftContent(threadId, added)
}
