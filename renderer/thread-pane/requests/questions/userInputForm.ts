import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { QuestionOption } from '../formKit/QuestionOptionList.tsx'

export type UserInputQuestion = {
  id: string
  /** A short name for the question's tab. */
  header: string
  question: string
  isSecret: boolean
  multiSelect: boolean
  allowCustom?: true
  options?: QuestionOption[]
}

export type UserInputForm = { questions: UserInputQuestion[]; responseShape?: unknown }

/** Keyed by question: a text, an option's id, or the ids of a multiple choice. */
export type Answers = Readonly<Record<string, string | readonly string[]>>
/** What the user typed instead of choosing, keyed by question. */
export type CustomAnswers = Readonly<Record<string, string>>

export function readUserInputForm(details: unknown): UserInputForm | undefined {
  const form = isRecord(details) ? details.userInputForm : undefined
  if (!isRecord(form)) return undefined
  const { responseShape } = form
  const questions = parseUserInputQuestions(
    form.questions,
    responseShape === LIST_SHAPE ? 'field' : 'question',
  )
  return questions.length > 0 ? { questions, responseShape } : undefined
}

/**
 * Parses an agent's questions. A question without a short name gets its own text as the name, or its id if
 * `kind` is `field`.
 */
export function parseUserInputQuestions(raw: unknown, kind: 'question' | 'field'): UserInputQuestion[] {
  if (!Array.isArray(raw)) return []
  return raw.filter(isRecord).flatMap((entry) => {
    const question = filled(entry.question)
    if (!question) return []
    const id = filled(entry.id) ?? question
    const { options } = entry
    return {
      id,
      question,
      header: filled(entry.header) ?? (kind === 'question' ? question : id),
      isSecret: entry.isSecret === true,
      multiSelect: entry.multiSelect === true,
      ...((entry.allowCustom === true || entry.custom === true) && { allowCustom: true }),
      ...(Array.isArray(options) &&
        options.length > 0 && { options: options.filter(isRecord).flatMap(parseOption) }),
    }
  })
}

function parseOption(option: Record<string, unknown>): QuestionOption[] {
  const label = filled(option.label)
  const description = filled(option.description)
  const preview = filled(option.preview)
  return label
    ? [
        {
          optionId: filled(option.optionId) ?? label,
          label,
          ...(description && { description }),
          ...(preview && { preview }),
        },
      ]
    : []
}

const filled = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

export function isAnswered(
  { id }: UserInputQuestion,
  answers: Answers,
  customAnswers: CustomAnswers,
): boolean {
  return [customAnswers[id] ?? '', answers[id] ?? ''].flat().some((text) => text.trim() !== '')
}

/** Response format of the provider that expects a list of texts for every question. */
const LIST_SHAPE = 'codex-request-user-input'

export function buildUserInputResponse(
  { questions, responseShape }: UserInputForm,
  answers: Answers,
  customAnswers: CustomAnswers,
  overrides: Answers = {},
): { answers: Record<string, unknown> } {
  const entries = questions.flatMap(({ id }): [string, unknown][] => {
    const answer = overrides[id] ?? (customAnswers[id]?.trim() || answers[id])
    if (responseShape === LIST_SHAPE) return [[id, { answers: answer ? [answer].flat() : [] }]]
    return answer === undefined ? [] : [[id, answer]]
  })
  return { answers: Object.fromEntries(entries) }
}

/**
 * Formats the answers with their questions as a message, for when the agent no longer accepts the form.
 * Secrets are omitted, because they must not be part of a conversation.
 */
export function answersAsMessage(
  questions: readonly UserInputQuestion[],
  answers: Answers,
  customAnswers: CustomAnswers,
): string {
  const given = questions.flatMap(({ id, question, isSecret, options = [] }) => {
    const chosen = [answers[id] ?? []].flat().map((one) => {
      const option = options.find(({ optionId }) => optionId === one)
      return option?.label ?? one
    })
    const answer = customAnswers[id]?.trim() || chosen.join(', ').trim()
    return answer && !isSecret ? `${question}\n${answer}` : []
  })
  return given.join('\n\n')
}
