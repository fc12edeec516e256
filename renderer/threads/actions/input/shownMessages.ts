import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { InterruptedTurn, Thread } from '../../../contracts/records/threads/thread.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { hasPromptContent } from '../../../runtime/values/segments.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { newestConfirmedMessageId } from '../../history/unconfirmedMessages.ts'
import {
  type ClientInputDelivery,
  insertItem,
  newUserMessageId,
  userMessagePayload,
} from '../messages/insertUserMessage.ts'
import { insertModelSwitchMarker } from '../messages/modelSwitchMarker.ts'
import { showThreadStatus } from '../messages/showThreadStatus.ts'

/*
 * Shows a message as soon as the user sends it, and its thread as working. The thread's previous state is
 * kept with the message, and restored if the host refuses the message.
 */

export type ShownMessage = {
  threadId: string
  userMessageItemId: string
  /**
   * Id of the marker that shows a change of model. Set if the message goes to another model than the previous
   * one.
   */
  modelSwitchItemId?: string
  previousTurnModel?: string
  before: ShownState
  interruptedTurnStatementsAtSend: number
}

type ShownState = Pick<Thread, 'status' | 'attention'> & { interruptedTurn?: InterruptedTurn | undefined }

const failed: ShownState = { status: 'error', attention: 'error', interruptedTurn: { reason: 'error' } }

/** Messages whose outcome is still unknown, oldest first. */
const openByThread = new Map<string, ShownMessage[]>()

/**
 * Whether a message is shown in the timeline as soon as it is sent. False for terminals, which show the input
 * themselves, and for empty prompts.
 */
export function showsUserMessage(
  { presentationMode }: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
): boolean {
  return presentationMode === 'gui' && hasPromptContent(prompt, segments)
}

/**
 * Shows a message before it is sent. Call `holdPendingInput` first, because outdated reports of the host
 * could hide that the thread is working.
 */
export function showUserMessage(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
  questionAnswer?: QuestionAnswerRecord,
  userMessageItemId = newUserMessageId(),
): ShownMessage {
  const threadId = thread.id
  const { threads, noteOptimisticUserMessage } = useAppStore.getState()
  const { status, attention, interruptedTurn } = threads.find(({ id }) => id === threadId) ?? thread
  const interruptedTurnStatementsAtSend = interruptedTurnStatements(threadId)
  noteOptimisticUserMessage(threadId, userMessageItemId)
  const marker = insertModelSwitchMarker(thread)
  insertItem(threadId, userMessageItemId, 'user_message', {
    ...userMessagePayload(thread, prompt, segments, { questionAnswer, delivery: 'pending' }),
    // The last message before this one that the host has confirmed. If the loaded history contains that
    // message but not this one, the host never received this one.
    clientInputAfter: newestConfirmedMessageId(threadId),
  })
  showThreadStatus(threadId, { status: 'working', attention: 'working' })

  const message: ShownMessage = {
    threadId,
    userMessageItemId,
    ...(marker && { modelSwitchItemId: marker.itemId, previousTurnModel: marker.fromModel }),
    before: { status, attention, interruptedTurn },
    interruptedTurnStatementsAtSend,
  }
  openByThread.set(threadId, [...(openByThread.get(threadId) ?? []), message])
  return message
}

const interruptedTurnStatements = (threadId: string) =>
  useAppStore.getState().interruptedTurnStatementsByThreadId[threadId] ?? 0

/** Updates a shown message, for example once its attachments have their paths on the host. */
export function updateShownMessage(
  { threadId, userMessageItemId: itemId }: Pick<ShownMessage, 'threadId' | 'userMessageItemId'>,
  payload: ReturnType<typeof userMessagePayload>,
): void {
  const { runtimeItemsByIdByThread, applyRuntimeEvent } = useAppStore.getState()
  // An item without `clientInputDelivery` comes from the host, which may report a message before it answers
  // the send. Don't change such an item.
  if (!runtimeItemsByIdByThread[threadId]?.[itemId]?.payload.clientInputDelivery) return
  applyRuntimeEvent(threadId, { type: 'item.updated', threadId, itemId, payload })
}

/**
 * Call when the host has the message, or may have it. From then on, the host's reports decide
 * what the thread shows.
 */
export function markDelivered(message: ShownMessage, delivery: 'accepted' | 'uncertain'): void {
  takeOpenMessage(message)
  markDelivery(message, delivery)
}

/** Stops tracking a message whose outcome won't be reported any more. */
export function leaveShownMessage(message: ShownMessage): void {
  takeOpenMessage(message)
}

/** Marks the message as failed. The thread shows its previous state again, or the error. */
export function markFailed(message: ShownMessage, { showsError = false } = {}): void {
  markDelivery(message, 'failed')
  withdraw(message, showsError ? failed : message.before)
}

/** Removes a message that was never sent. */
export function removeShownMessage(message: ShownMessage): void {
  const { removeThreadRuntimeItem } = useAppStore.getState()
  removeThreadRuntimeItem(message.threadId, message.userMessageItemId)
  if (message.modelSwitchItemId) removeThreadRuntimeItem(message.threadId, message.modelSwitchItemId)
  withdraw(message, message.before)
}

function markDelivery(message: ShownMessage, delivery: ClientInputDelivery): void {
  updateShownMessage(message, { clientInputDelivery: delivery })
}

/**
 * Restores the status that the thread had before a message that failed or wasn't sent. If a later message is
 * still being sent, hands that status on to it. Otherwise, the later message would restore "working" if it
 * fails too, and the thread would seem to be working forever.
 */
function withdraw(message: ShownMessage, state: ShownState): void {
  const next = takeOpenMessage(message)
  if (next) next.before = state
  else restoreThread(message, state)
}

/** Stops tracking a message. Returns the next message in the thread, if its outcome is still unknown. */
function takeOpenMessage(message: ShownMessage): ShownMessage | undefined {
  const open = openByThread.get(message.threadId) ?? []
  const index = open.indexOf(message)
  const rest = open.filter((each) => each !== message)
  if (rest.length > 0) openByThread.set(message.threadId, rest)
  else openByThread.delete(message.threadId)
  return index < 0 ? undefined : open[index + 1]
}

function restoreThread(
  { threadId, interruptedTurnStatementsAtSend }: ShownMessage,
  { status, attention, interruptedTurn }: ShownState,
): void {
  const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
  // Keep any status other than `working`, because it was reported by the host after the message was sent, and
  // is more reliable.
  if (!thread || (status !== 'error' && thread.status !== 'working')) return
  const isLatestStatement = interruptedTurnStatements(threadId) === interruptedTurnStatementsAtSend
  showThreadStatus(threadId, {
    status,
    attention,
    forceCloseActiveTurn: true,
    ...(isLatestStatement &&
      interruptedTurn !== thread.interruptedTurn && { interruptedTurn: interruptedTurn ?? null }),
  })
}
