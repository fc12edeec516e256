import { randomUUID } from 'node:crypto'
import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

type Question = { id: string; question: string; header?: unknown; isSecret?: unknown; options?: unknown }

/**
 * The questions of an agent that asks them as if they were a permission, in the form that clients show. It takes the
 * answers beside the outcome, by the number of the question.
 */
export function userQuestions({ toolCall }: RequestPermissionRequest): Question[] | undefined {
  const questions = valueAtPath(toolCall.rawInput, ['questions'])
  if (!Array.isArray(questions) || questions.length === 0) return undefined
  const isAsked = (entry: unknown): entry is Question => isRecord(entry) && typeof entry.question === 'string'
  return questions.every(isAsked)
    ? questions.map((entry, index) => ({ ...entry, id: `${index}` }))
    : undefined
}

/** Where nothing can be refused, nothing is being permitted: the agent wants to know which way to go. */
export function isChoice({ options }: RequestPermissionRequest): boolean {
  return options.length > 1 && options.every(({ kind }) => kind === 'allow_once')
}

/** The answers as a row of the timeline. A secret is not kept. */
export function answeredItem(
  threadId: string,
  asked: readonly Question[],
  response: unknown,
): RuntimeEvent[] {
  const answers = valueAtPath(response, ['answers'])
  if (!isRecord(answers)) return []
  const questions = asked.map(({ id, question, header, isSecret, options }) => {
    const given = [answers[id]].flat().filter((answer) => typeof answer === 'string')
    const labels = Array.isArray(options) ? options.map((option) => valueAtPath(option, ['label'])) : []
    const typed = given.filter((answer) => !labels.includes(answer)).join(', ')
    return {
      header: typeof header === 'string' ? header : '',
      question,
      selected: given.filter((answer) => labels.includes(answer)).map((label) => ({ label })),
      ...(typed && { customAnswer: isSecret === true ? '••••••' : typed }),
    }
  })
  const itemId = randomUUID()
  return [
    { type: 'item.started', threadId, itemId, itemType: 'question_answer', payload: { questions } },
    { type: 'item.completed', threadId, itemId },
  ]
}

export function answerQuestions(
  { options }: RequestPermissionRequest,
  response: unknown,
): RequestPermissionResponse {
  const answers = valueAtPath(response, ['answers'])
  const wanted = isRecord(answers) ? 'allow_once' : 'reject_once'
  const option = options.find(({ kind }) => kind === wanted)
  if (!option) return { outcome: { outcome: 'cancelled' } }
  const outcome = { outcome: 'selected' as const, optionId: option.optionId }
  if (!isRecord(answers)) return { outcome }
  const texts = Object.entries(answers).map(([id, answer]) => [id, [answer].flat().join(', ')])
  return { outcome, answers: Object.fromEntries(texts) as object } as RequestPermissionResponse
}
