import type { MessageContentPart } from '../../../contracts/records/threads/promptSegment.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../items/types.ts'
import { isSameSeen, seenItems, type SeenItems } from './firstChangedIndex.ts'
import { createProjectionCache } from './projectionCache.ts'
import { parseReplyFormAnswers, type ReplyForm } from './replyForms.ts'

export type ReplyFormProjection = {
  /**
   * The assistant messages whose questions are still open, oldest first. A question stays open while the
   * user's answer is being sent.
   */
  pendingIds: readonly string[]
  /**
   * The user messages that contain only answers to an agent's questions. Maps the id of each message to its
   * answers.
   */
  answers: ReadonlyMap<string, QuestionAnswerRecord>
  /**
   * Maps an assistant message with questions to the state of the user's answer. `pending` while it is being
   * sent.
   */
  replyStates: ReadonlyMap<string, 'pending' | 'answered'>
}

type OpenForm = { id: string; form: ReplyForm }

const cache = createProjectionCache<{ seen: SeenItems; projection: ReplyFormProjection }>()

/**
 * Returns which questions at the end of assistant messages are still open, and how the user has answered the
 * others.
 */
export function projectThreadReplyForms(state: ThreadRuntimeState, threadId: string): ReplyFormProjection {
  const seen = seenItems(state, threadId)
  const cached = cache.get(threadId)
  if (cached && isSameSeen(cached.seen, seen)) return cached.projection
  const projection = project(seen.ids, state.runtimeItemsByIdByThread[threadId] ?? {})
  cache.set(threadId, { seen, projection })
  return projection
}

function project(ids: readonly string[], items: Record<string, RuntimeItem>): ReplyFormProjection {
  let open: OpenForm[] = []
  const answers = new Map<string, QuestionAnswerRecord>()
  const replyStates = new Map<string, 'pending' | 'answered'>()
  for (const id of ids) {
    const item = items[id]
    if (!item || item.parentItemId) continue
    const { replyForm, questionAnswer, clientInputDelivery: delivery } = item.payload
    if (item.type === 'assistant_message' && replyForm) open.push({ id, form: replyForm as ReplyForm })
    if (item.type !== 'user_message' || delivery === 'failed' || (open.length === 0 && !questionAnswer))
      continue

    const text = plainText(item)
    const unclaimed = open.filter((form) => !replyStates.has(form.id))
    const { answer, closed } = matchReply(
      open,
      unclaimed,
      questionAnswer as QuestionAnswerRecord | undefined,
      text,
    )
    for (const form of closed) replyStates.set(form.id, delivery === 'pending' ? 'pending' : 'answered')
    if (delivery !== 'pending') open = open.filter((form) => !closed.includes(form))
    if (answer && text !== undefined) answers.set(id, answer)
  }
  return { pendingIds: open.map(({ id }) => id), answers, replyStates }
}

/**
 * Returns the question forms that a user message closes. An answer closes only its own form, and any other
 * message closes all.
 */
function matchReply(
  open: readonly OpenForm[],
  unclaimed: readonly OpenForm[],
  given: QuestionAnswerRecord | undefined,
  text: string | undefined,
): { answer?: QuestionAnswerRecord | undefined; closed: readonly OpenForm[] } {
  if (given?.sourceItemId)
    return { answer: given, closed: open.filter(({ id }) => id === given.sourceItemId) }
  for (const candidate of unclaimed.toReversed()) {
    const { form } = candidate
    const answer = given ? asksTheSame(form, given) && given : text && parseReplyFormAnswers(form, text)
    if (answer) return { answer, closed: [candidate] }
  }
  return { answer: given, closed: given ? [] : open }
}

function asksTheSame({ questions }: ReplyForm, answer: QuestionAnswerRecord): boolean {
  return (
    questions.length === answer.questions.length &&
    questions.every(({ question }, index) => question === answer.questions[index]?.question)
  )
}

function plainText({ payload: { content } }: RuntimeItem): string | undefined {
  const parts = Array.isArray(content) ? (content as MessageContentPart[]) : []
  return parts.every((part) => part.kind === 'text') ? parts.map((part) => part.text).join('') : undefined
}
