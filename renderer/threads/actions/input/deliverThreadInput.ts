import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type {
  ClientContext,
  MessageAnswer,
  QuestionAnswerRecord,
} from '../../../contracts/records/threads/threadInput.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { isResumableSendError } from '../../../runtime/client/errors.ts'
import { localizeThreadMentions } from '../../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { pendingHostThreadCreation } from '../../../state/threads/hostThreadCreation.ts'
import { isHistoryHydrated } from '../../history/historyLoads.ts'
import { getRuntimeEventPipeline } from '../../events/getRuntimeEventPipeline.ts'
import { trackThreadInputSubmitted } from '../analytics/trackThreadEvents.ts'
import { userMessagePayload } from '../messages/insertUserMessage.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { reconcileUncertainThreadCommand } from '../outcomes/reconcileUncertainThreadCommand.ts'
import { markErrorAlreadyShown } from '../outcomes/shownErrors.ts'
import { warnUncertainThreadCommand } from '../outcomes/warnUncertainThreadCommand.ts'
import { canResumeAgent } from './canResumeAgent.ts'
import type { OptimisticInput } from './optimisticInputs.ts'
import {
  markDelivered,
  markFailed,
  type ShownMessage,
  showsUserMessage,
  showUserMessage,
  updateShownMessage,
} from './shownMessages.ts'
import { withThreadConfigSubmission } from './withThreadConfigSubmission.ts'
import { inSendOrder } from './inSendOrder.ts'
import { keepsPermissions } from './keepsPermissions.ts'

export type ThreadInputContent = {
  prompt: string
  segments?: PromptSegment[] | undefined
  clientContext?: ClientContext | undefined
  questionAnswer?: QuestionAnswerRecord | undefined
}

export type DeliverThreadInputRequest = ThreadInputContent & {
  thread: Thread
  /**
   * The request that this message answers. Launches ignore it, because an agent that hasn't
   * started has no requests.
   */
  answers?: MessageAnswer | undefined
  /**
   * Set if the message was added to the conversation before this request, to show it while its files upload.
   * It is then updated instead of added again.
   */
  optimisticInput?: OptimisticInput | undefined
  /** Starts the thread's agent with the input if there is no running agent to receive it. */
  resumeLaunch?: (input: ResumeInput) => Promise<void>
  captureCheckpoint?: (userMessageItemId: string) => Promise<void>
}

export type ResumeInput = ThreadInputContent &
  Partial<Pick<ShownMessage, 'userMessageItemId' | 'modelSwitchItemId' | 'previousTurnModel'>>

/**
 * How a send ended. The caller must report a refusal. The user may already have been notified of an uncertain
 * outcome, and `reportCommandFailure` then does nothing.
 */
export type InputOutcome =
  | { kind: 'accepted' }
  /**
   * The connection broke after the input was sent, so the host may have it. The thread's history will show
   * whether it does.
   */
  | { kind: 'uncertain'; error: unknown }
  /** The host refused the input or can't be reached. */
  | { kind: 'refused'; error: unknown }

/** Converts a command that throws on failure into an outcome. */
export async function outcomeOf(sent: Promise<unknown>): Promise<InputOutcome> {
  try {
    await sent
    return { kind: 'accepted' }
  } catch (error) {
    return { kind: isOutcomeUncertainError(error) ? 'uncertain' : 'refused', error }
  }
}

/** Throws unless the send was accepted. For callers that treat an uncertain outcome as a failure. */
export async function requireAccepted(sent: Promise<InputOutcome>): Promise<void> {
  const outcome = await sent
  if (outcome.kind !== 'accepted') throw outcome.error
}

/**
 * Delivers an input to a thread, and shows the thread as busy until the outcome is known. After a success,
 * the host's reports determine the thread's status again.
 */
export async function runWithPendingInput(request: DeliverThreadInputRequest): Promise<InputOutcome> {
  const { thread, prompt, segments, optimisticInput } = request
  const release =
    optimisticInput?.releasePendingInput ??
    (showsUserMessage(thread, prompt, segments)
      ? useAppStore.getState().holdPendingInput(thread.id)
      : undefined)
  try {
    const outcome = await deliverThreadInput(request, release)
    if (outcome.kind !== 'accepted') release?.()
    return outcome
  } catch (error) {
    release?.()
    throw error
  }
}

/** Shows the message, sends it, and updates it with the outcome. */
export async function deliverThreadInput(
  request: DeliverThreadInputRequest,
  release: () => void = () => undefined,
): Promise<InputOutcome> {
  const { thread, prompt, segments } = request
  const message = showInput(request)
  const isAgentBusy = (message?.before ?? thread).status === 'working'
  const touchUnlessChanged = rememberActivity(thread)

  const outcome = await inSendOrder(thread.id, () => sendOrLaunch(request, message, release))
  switch (outcome.kind) {
    case 'accepted':
      if (message) markDelivered(message, 'accepted')
      if (isAgentBusy) {
        // The message has joined the running turn. The host won't report a new turn for it, so stop treating
        // it as pending here.
        release()
        await reconcileUncertainThreadCommand(thread)
      }
      trackThreadInputSubmitted(thread, prompt, segments)
      touchUnlessChanged()
      return outcome

    case 'uncertain':
      if (message) markDelivered(message, 'uncertain')
      release()
      warnUncertainThreadCommand(outcome.error)
      markErrorAlreadyShown(outcome.error)
      await reconcileUncertainThreadCommand(thread)
      findOutWhatArrived(thread)
      return outcome

    case 'launched':
      touchUnlessChanged()
      return { kind: 'accepted' }

    case 'launch failed':
      return { kind: isOutcomeUncertainError(outcome.error) ? 'uncertain' : 'refused', error: outcome.error }

    case 'refused':
      release()
      if (message) markFailed(message)
      return outcome
  }
}

/**
 * Sends the input to the thread's agent, or launches the agent with it. A launch also updates the message on
 * screen with the outcome, so the caller doesn't have to.
 */
async function sendOrLaunch(
  request: DeliverThreadInputRequest,
  message: ShownMessage | undefined,
  release: () => void,
): Promise<InputOutcome | LaunchOutcome> {
  const { thread, resumeLaunch } = request
  if (resumeLaunch && !thread.sessionRef && pendingHostThreadCreation(thread.id))
    return deliverByLaunch(request, resumeLaunch, message, release)
  if (message) await request.captureCheckpoint?.(message.userMessageItemId)
  const outcome =
    resumeLaunch && isResting(thread, message)
      ? ({ kind: 'session ended', resumeLaunch } as const)
      : await send(request, message)
  return outcome.kind === 'session ended'
    ? deliverByLaunch(request, outcome.resumeLaunch, message, release)
    : outcome
}

/**
 * Whether the thread's agent doesn't seem to be running, so that an older host would refuse a message. The
 * caller then launches the agent with the message, which also works if the agent is running after all.
 */
function isResting({ id, presentationMode, sessionRef }: Thread, message: ShownMessage | undefined): boolean {
  const isWaking = useAppStore.getState().connectingThreadIds[id] !== undefined
  return (
    presentationMode === 'gui' &&
    sessionRef !== undefined &&
    (isWaking || message?.before.status === 'inactive')
  )
}

type LaunchOutcome = { kind: 'launched' } | { kind: 'launch failed'; error: unknown }

type SendOutcome =
  | InputOutcome
  /** The thread's agent has ended, and can be started again. */
  | { kind: 'session ended'; resumeLaunch: NonNullable<DeliverThreadInputRequest['resumeLaunch']> }

async function send(
  {
    thread,
    prompt,
    segments,
    clientContext,
    questionAnswer,
    answers,
    resumeLaunch,
  }: DeliverThreadInputRequest,
  message: ShownMessage | undefined,
): Promise<SendOutcome> {
  const canResume = resumeLaunch && canResumeAgent(thread)
  const input = definedOnly({
    threadId: thread.id,
    prompt,
    segments: localizeThreadMentions(thread, segments),
    config: thread.config,
    keepsPermissions: keepsPermissions(thread),
    userMessageItemId: message?.userMessageItemId,
    modelSwitchItemId: message?.modelSwitchItemId,
    questionAnswer,
    answers,
    clientContext,
    startsAgent: canResume && thread.presentationMode === 'gui' ? (true as const) : undefined,
  })
  try {
    await withThreadConfigSubmission(thread.id, thread.config, () => callHost('sendThreadInput', input))
    return { kind: 'accepted' }
  } catch (error) {
    if (isOutcomeUncertainError(error)) return { kind: 'uncertain', error }
    if (canResume && isResumableSendError(error)) return { kind: 'session ended', resumeLaunch }
    return { kind: 'refused', error }
  }
}

/** Delivers the message by launching the agent with it. */
async function deliverByLaunch(
  { thread, prompt, segments, clientContext, questionAnswer }: DeliverThreadInputRequest,
  resumeLaunch: NonNullable<DeliverThreadInputRequest['resumeLaunch']>,
  message: ShownMessage | undefined,
  release: () => void,
): Promise<LaunchOutcome> {
  const { beginThreadConnecting, finishThreadConnecting } = useAppStore.getState()
  const connection = thread.presentationMode === 'gui' ? beginThreadConnecting(thread.id) : undefined
  release() // The launch shows the thread as busy itself.
  try {
    await resumeLaunch(
      definedOnly({
        prompt,
        segments,
        userMessageItemId: message?.userMessageItemId,
        modelSwitchItemId: message?.modelSwitchItemId,
        previousTurnModel: message?.previousTurnModel,
        clientContext,
        questionAnswer,
      }),
    )
    if (message) markDelivered(message, 'accepted')
    return { kind: 'launched' }
  } catch (error) {
    if (message && isOutcomeUncertainError(error)) {
      markDelivered(message, 'uncertain')
      findOutWhatArrived(thread)
    } else if (message) markFailed(message, { showsError: true })
    return { kind: 'launch failed', error }
  } finally {
    if (connection) finishThreadConnecting(thread.id, connection)
  }
}

/**
 * Reads the thread's history again to find out which messages have reached the host. If the history isn't
 * loaded, it will be read when the user opens the thread.
 */
function findOutWhatArrived({ id }: Thread): void {
  if (isHistoryHydrated(id)) getRuntimeEventPipeline().recoverRuntimeHistory(id)
}

function showInput(request: DeliverThreadInputRequest): ShownMessage | undefined {
  const { thread, prompt, segments, questionAnswer, optimisticInput } = request
  if (!optimisticInput) {
    return showsUserMessage(thread, prompt, segments)
      ? showUserMessage(thread, prompt, segments, questionAnswer)
      : undefined
  }
  if (segments) {
    const payload = userMessagePayload(thread, prompt, segments, { questionAnswer, delivery: 'pending' })
    updateShownMessage(optimisticInput, payload)
  }
  return optimisticInput
}

/**
 * Returns a function to call after a send, which sets the thread's last activity to now. It does nothing if
 * the activity has already been updated since the send began.
 */
function rememberActivity({ id, updatedAt }: Thread): () => void {
  const activity = () => useAppStore.getState().threads.find((thread) => thread.id === id)?.updatedAt
  const before = activity() ?? updatedAt
  return () => {
    if (activity() === before) useAppStore.getState().touchThread(id)
  }
}
