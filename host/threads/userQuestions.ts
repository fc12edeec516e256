import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'

/**
 * The questions of an agent that asks them as if they were a permission, in the form that clients show. It takes the
 * answers beside the outcome, by the number of the question.
 */
export function userQuestions({ toolCall }: RequestPermissionRequest): object[] | undefined {
  const questions = valueAtPath(toolCall.rawInput, ['questions'])
  if (!Array.isArray(questions) || questions.length === 0) return undefined
  const isAsked = (entry: unknown): entry is object => isRecord(entry) && typeof entry.question === 'string'
  return questions.every(isAsked)
    ? questions.map((entry, index) => ({ ...entry, id: `${index}` }))
    : undefined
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
