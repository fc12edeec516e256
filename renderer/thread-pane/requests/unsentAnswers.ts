import { useEffect } from 'react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { QuestionAnswerRecord } from '../../contracts/records/threads/threadInput.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import { projectThreadReplyForms } from '../../state/conversation/projection/projectThreadReplyForms.ts'
import { getThread } from '../../state/selectors/records.ts'
import { isHistoryHydrated } from '../../threads/history/historyLoads.ts'
import { isAwaitingUser } from '../../threads/history/snapshots/snapshotRequests.ts'
import {
  dropRequestDraft,
  listRequestDrafts,
  readTypedAnswer,
  takeUnsentAnswers,
} from './formKit/useRequestDraft.ts'
import { whetherAnswerIsTaken } from './requestOutcome.ts'

/** A host that ends tells so only when its agents have ended. */
const HOST_END_MS = 60_000
/** By then it is known if the agent has gone, too. */
const OFFER_AFTER_MS = 1000

/** The agent was gone before anybody answered it: with the host, or by itself. */
const wasLeftWaiting = ({ status, interruptedTurn }: Pick<Thread, 'status' | 'interruptedTurn'>): boolean =>
  status === 'error' || interruptedTurn?.wasWaiting === true

/** What the user had written for an agent that can't be answered any more becomes the text of the composer. */
export function useUnsentAnswers(thread: Thread): void {
  const { id } = thread
  // The history tells which were answered.
  const hasHistory = useAppStore(({ runtimeItemsByIdByThread }) => runtimeItemsByIdByThread[id] !== undefined)
  const isLeft = wasLeftWaiting(thread) && hasHistory
  useEffect(() => {
    if (!isLeft) return
    for (const requestId of listRequestDrafts(id))
      if (isGivenUp(id, requestId)) dropRequestDraft(id, requestId)
    // What is offered already waits there for the user, and the questions of a message need no agent that waits.
    const unsettled = listRequestDrafts(id).filter(
      (requestId) => !offered.has(keyOf(id, requestId)) && !isOpenMessage(id, requestId),
    )
    for (const content of takeUnsentAnswers(id, unsettled, (requestId) => hasAnswer(id, requestId)))
      useComposerInputInboxStore.getState().enqueue(id, [{ kind: 'text', content }])
  }, [id, isLeft])

  // No dock was there to see who answered: phones load a page anew that was out of sight for a while. What they show until
  // the host answers has none of its open questions.
  const isUpToDate = useAppStore(() => isHistoryHydrated(id))
  const isOver = isUpToDate && !isLeft && !isAwaitingUser(thread)
  useEffect(() => {
    if (!isOver) return
    // Some agents go on while they wait for an answer. What is written there is the business of its dock.
    for (const requestId of listRequestDrafts(id))
      if (!isOpen(id, requestId)) settleRequestDraft(id, requestId, true)
  }, [id, isOver])
}

/** A request of the agent, or a message that asks something at its end. */
export function isOpen(threadId: string, id: string): boolean {
  const requests = useAppStore.getState().runtimeRequestsByThread[threadId] ?? []
  return requests.some(({ requestId }) => requestId === id) || isOpenMessage(threadId, id)
}

const isOpenMessage = (threadId: string, itemId: string): boolean =>
  projectThreadReplyForms(useAppStore.getState(), threadId).pendingIds.includes(itemId)

/** Any other message closes the questions of one, and what was merely chosen there goes with them. */
function isGivenUp(threadId: string, itemId: string): boolean {
  const item = useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[itemId]
  return Boolean(item?.payload.replyForm) && !isOpen(threadId, itemId) && !readTypedAnswer(threadId, itemId)
}

/** From whatever window: this one may have been closed, or have shown another thread. */
function hasAnswer(threadId: string, requestId: string): boolean {
  const questions = readRecord(threadId, requestId)
  // Of choices and forms no answer is kept, nor the question.
  return questions?.length === 0 || (questions ?? []).some(isAnswered)
}

/** A page may be thrown away after the press that sent the answer, and before it hears that the host has it. */
function isSaid(threadId: string, requestId: string, content: string): boolean {
  const answered = (readRecord(threadId, requestId) ?? []).filter(isAnswered)
  const answers = answered.map(({ question, selected, customAnswer }) => {
    const chosen = selected.map(({ label }) => label).join(', ')
    return `${question}\n${customAnswer || chosen}`
  })
  // A secret was answered, too, but no message has it.
  return answers.filter((answer) => content.includes(answer)).join('\n\n') === content
}

function readRecord(threadId: string, requestId: string): QuestionAnswerRecord['questions'] | undefined {
  const state = useAppStore.getState()
  const record = state.runtimeItemsByIdByThread[threadId]?.[`question-${requestId}`]
  if (record) return record.payload.questions as QuestionAnswerRecord['questions']
  // The questions of a message are answered by another one.
  const answers = [...projectThreadReplyForms(state, threadId).answers.values()]
  return answers.find(({ sourceItemId }) => sourceItemId === requestId)?.questions
}

const isAnswered = ({ selected, customAnswer }: QuestionAnswerRecord['questions'][number]) =>
  selected.length > 0 || Boolean(customAnswer)

const keyOf = (threadId: string, requestId: string) => `${threadId} ${requestId}`
const awaited = new Set<string>()
/** A reload brings back what is offered and neither kept nor declined yet. */
const offered = new Set<string>()

/** For a dock that goes: with its request, or because another thread is shown while somebody else may answer. */
export function settleOnceClosed(threadId: string, requestId: string, isPlan: boolean): void {
  const key = keyOf(threadId, requestId)
  const isRequest = (request: RuntimeRequest) => request.requestId === requestId
  if (!isOpen(threadId, requestId)) return settleRequestDraft(threadId, requestId, isPlan)
  if (awaited.has(key)) return
  awaited.add(key)
  const stop = useAppStore.subscribe(({ runtimeRequestsByThread }) => {
    const open = runtimeRequestsByThread[threadId]
    // A thread's requests may leave memory, to be read again, without any having been answered.
    if (open ? open.some(isRequest) : getThread(threadId)) return
    stop()
    awaited.delete(key)
    settleRequestDraft(threadId, requestId, isPlan)
  })
}

/**
 * Once a request is gone. Answered elsewhere, it needs no second answer, but what was typed may still be worth saying. So
 * may comments on a plan that was answered here, with a yes, a no or a message: none of these takes them along.
 */
export function settleRequestDraft(threadId: string, requestId: string, isPlan: boolean): void {
  // An answer that takes the comments along clears them only then, which over a slow connection is late.
  void whetherAnswerIsTaken(threadId, requestId).then((isTaken) => {
    if (isTaken && !isPlan) dropRequestDraft(threadId, requestId)
    else setTimeout(() => offerTypedAnswer(threadId, requestId), OFFER_AFTER_MS)
  })
  setTimeout(() => {
    const thread = getThread(threadId)
    const isWanted = offered.has(keyOf(threadId, requestId)) || (thread && wasLeftWaiting(thread))
    if (!isWanted) dropRequestDraft(threadId, requestId)
  }, HOST_END_MS)
}

function offerTypedAnswer(threadId: string, requestId: string): void {
  const key = keyOf(threadId, requestId)
  const content = readTypedAnswer(threadId, requestId)
  const thread = getThread(threadId)
  if (!content || !thread || wasLeftWaiting(thread) || offered.has(key)) return
  if (isSaid(threadId, requestId, content)) return dropRequestDraft(threadId, requestId)
  offered.add(key)
  toast.warning(t('The agent is no longer waiting for the answer you were writing.'), {
    description: thread.title,
    timeout: 0,
    actionProps: {
      children: t('Keep the text'),
      onPress: () => useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content }]),
    },
    onClose() {
      offered.delete(key)
      dropRequestDraft(threadId, requestId)
    },
  })
}
