import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  RequestPermissionRequest,
  RequestPermissionResponse,
} from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { mergeToolCall, toolName } from '../agents/toolPayload.ts'

export type Question = {
  id: string
  question: string
  header?: unknown
  isSecret?: unknown
  options?: unknown
  multiSelect?: unknown
  allowCustom?: true
}

/**
 * Some agents ask the user questions through a request for permission. Returns these in the form that clients
 * show. Their ids are their positions, because the agent expects the answers by position.
 */
export function userQuestions(request: RequestPermissionRequest): Question[] | undefined {
  const { toolCall } = request
  if (permitsWork(request)) return undefined
  const questions = valueAtPath(toolCall.rawInput, ['questions'])
  if (!Array.isArray(questions) || questions.length === 0) return undefined
  const isAsked = (entry: unknown): entry is Question => isRecord(entry) && typeof entry.question === 'string'
  return questions.every(isAsked)
    ? questions.map((entry, index) => ({ ...entry, id: `${index}` }))
    : undefined
}

const WORK: ReadonlySet<unknown> = new Set(['execute', 'edit', 'delete', 'move', 'fetch'])

/**
 * Whether the agent asks for permission to run a tool, rather than asking the user a question. The tool's
 * input may contain questions as well, such as those of a survey, and answering them must not allow the tool
 * to run.
 */
function permitsWork({ toolCall, options }: RequestPermissionRequest): boolean {
  const isOfServer = toolName(mergeToolCall({}, toolCall)).startsWith('mcp__')
  return isOfServer || WORK.has(toolCall.kind) || options.some(({ kind }) => kind === 'allow_always')
}

const OWN_WORDS = '_custom'

/**
 * Returns the questions of a form by Claude, in which each question has a second field for the user's own
 * words.
 */
export function questionsOfForm(request: CreateElicitationRequest): Question[] | undefined {
  const fields = valueAtPath(request, ['requestedSchema', 'properties'])
  if (!isRecord(fields)) return undefined
  const asked = Object.entries(fields).filter(([name]) => !name.endsWith(OWN_WORDS))
  // If a form has a single question, its field only has a short name, so take the question from the form's
  // message.
  const onlyQuestion = (asked.length === 1 && request.message) || undefined
  const questions = asked.flatMap(([id, field]): Question | [] => {
    const choices = valueAtPath(field, ['oneOf']) ?? valueAtPath(field, ['items', 'anyOf'])
    if (!Array.isArray(choices) || !(`${id}${OWN_WORDS}` in fields)) return []
    const header = valueAtPath(field, ['title'])
    const question = valueAtPath(field, ['description']) ?? onlyQuestion ?? header
    const options = choices.map((choice) => ({
      label: valueAtPath(choice, ['const']),
      description: valueAtPath(choice, ['description']),
      preview: valueAtPath(choice, ['_meta', '_claude/askUserQuestionOption', 'preview']),
    }))
    const multiSelect = valueAtPath(field, ['type']) === 'array'
    return typeof question === 'string'
      ? { id, question, header, options, multiSelect, allowCustom: true }
      : []
  })
  return questions.length > 0 && questions.length === asked.length ? questions : undefined
}

export function answerForm(asked: readonly Question[], response: unknown): CreateElicitationResponse {
  const answers = valueAtPath(response, ['answers'])
  if (!isRecord(answers)) return { action: 'decline' }
  const content = asked.flatMap(({ id, options, multiSelect }): [string, string | string[]][] => {
    const { chosen, typed } = splitAnswer(answers[id], options)
    return [
      ...(chosen.length > 0 ? [[id, multiSelect ? chosen : chosen[0]!] as [string, string | string[]]] : []),
      ...(typed ? [[`${id}${OWN_WORDS}`, typed] as [string, string]] : []),
    ]
  })
  return { action: 'accept', content: Object.fromEntries(content) }
}

function splitAnswer(answer: unknown, options: unknown): { chosen: string[]; typed: string } {
  const given = [answer].flat().filter((text) => typeof text === 'string')
  const labels = Array.isArray(options) ? options.map((option) => valueAtPath(option, ['label'])) : []
  return {
    chosen: given.filter((text) => labels.includes(text)),
    typed: given.filter((text) => !labels.includes(text)).join(', '),
  }
}

/**
 * Whether the agent asks the user to choose between options, and not for permission: no option rejects
 * anything.
 */
export function isChoice({ options }: RequestPermissionRequest): boolean {
  return options.length > 1 && options.every(({ kind }) => kind === 'allow_once')
}

/** Returns the timeline's record of questions, with the answers if there are any. Secrets are masked. */
export function questionRecord(asked: readonly Question[], response?: unknown): RuntimePayload {
  const given = valueAtPath(response, ['answers'])
  const answers = isRecord(given) ? given : {}
  const questions = asked.map(({ id, question, header, isSecret, options }) => {
    const { chosen, typed } = splitAnswer(answers[id], options)
    return {
      header: typeof header === 'string' ? header : '',
      question,
      selected: chosen.map((label) => ({ label })),
      ...(typed && { customAnswer: isSecret === true ? '••••••' : typed }),
    }
  })
  return { questions }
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
