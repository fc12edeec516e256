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
 * The user sees a message at once, and the thread at work. What the thread showed before is kept with the message, to
 * be shown again when the host refuses it.
 */

export type ShownMessage = {
  threadId: string
  userMessageItemId: string
  /** Set when the message goes to another model than the last one. */
  modelSwitchItemId?: string
  previousTurnModel?: string
  before: ShownState
  interruptedTurnStatementsAtSend: number
}

type ShownState = Pick<Thread, 'status' | 'attention'> & { interruptedTurn?: InterruptedTurn | undefined }

const failed: ShownState = { status: 'error', attention: 'error', interruptedTurn: { reason: 'error' } }

/** Messages whose outcome is open, oldest first. */
const openByThread = new Map<string, ShownMessage[]>()

/** None for terminals, which show what is typed themselves, and for prompts that say nothing. */
export function showsUserMessage(
  { presentationMode }: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
): boolean {
  return presentationMode === 'gui' && hasPromptContent(prompt, segments)
}

/** Take a pending-input hold first: the host's older reports must not hide that the thread is at work. */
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
    // Tells later whether a history covers the time since.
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

/** Shows what is really sent, once attachments have their paths on the host. */
export function updateShownMessage(
  { threadId, userMessageItemId: itemId }: Pick<ShownMessage, 'threadId' | 'userMessageItemId'>,
  payload: ReturnType<typeof userMessagePayload>,
): void {
  const { runtimeItemsByIdByThread, applyRuntimeEvent } = useAppStore.getState()
  // Without a delivery it is the host's by now, which may tell of a message before it answers.
  if (!runtimeItemsByIdByThread[threadId]?.[itemId]?.payload.clientInputDelivery) return
  applyRuntimeEvent(threadId, { type: 'item.updated', threadId, itemId, payload })
}

/** The host has the message, or may have it. From here on its reports decide what the thread shows. */
export function markDelivered(message: ShownMessage, delivery: 'accepted' | 'uncertain'): void {
  takeOpenMessage(message)
  markDelivery(message, delivery)
}

/** Nobody will tell any more what became of the message. */
export function leaveShownMessage(message: ShownMessage): void {
  takeOpenMessage(message)
}

/** The message stays, marked as failed; the thread shows again what it showed before, or the failure. */
export function markFailed(message: ShownMessage, { showsError = false } = {}): void {
  markDelivery(message, 'failed')
  withdraw(message, showsError ? failed : message.before)
}

/** For a message that was never sent. */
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
 * A later message found the thread at work because of this one. It keeps the thread so, and falls back to what this one
 * would have: otherwise a thread whose messages all failed would seem to work forever.
 */
function withdraw(message: ShownMessage, state: ShownState): void {
  const next = takeOpenMessage(message)
  if (next) next.before = state
  else restoreThread(message, state)
}

/** The message that was sent after this one, if its outcome is still open. */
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
  // Anything but `working` was reported by the host since, which knows better.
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
