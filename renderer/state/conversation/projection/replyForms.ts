import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'

/** Questions at the end of an assistant message, which the user can answer by choosing options. */
export type ReplyForm = {
  questions: { question: string; options?: { optionId: string; label: string }[] }[]
}

/**
 * Returns the questions and their options as plain text. Agents write the same text for clients that can't
 * show forms.
 */
export function replyFormPromptText({ questions }: ReplyForm): string {
  return questions
    .map(({ question, options = [] }) => [question, ...options.map(({ label }) => `- ${label}`)].join('\n'))
    .join('\n\n')
}

export function restatesReplyForm(form: ReplyForm | undefined, text: string): boolean {
  if (!form) return false
  const trimmed = text.trim()
  return trimmed === '' || trimmed === replyFormPromptText(form).trim()
}

/**
 * Parses a message as answers to a form: each question, a line break and its answer, separated by one empty
 * line.
 */
export function parseReplyFormAnswers(form: ReplyForm, text: string): QuestionAnswerRecord | null {
  const answers: string[] = []
  let rest = text
  for (const [index, { question }] of form.questions.entries()) {
    if (!rest.startsWith(`${question}\n`)) return null
    rest = rest.slice(question.length + 1)
    const next = form.questions[index + 1]
    // If an answer quotes the next question, it is unclear where the answer ends, so return null.
    const parts = next ? rest.split(`\n\n${next.question}\n`) : [rest]
    const answer = parts[0]!
    if (parts.length !== (next ? 2 : 1) || answer === '' || answer.trim() !== answer) return null
    answers.push(answer)
    rest = rest.slice(answer.length + 2)
  }
  return buildQuestionAnswerRecord(form, answers)
}

/**
 * Returns the user's answers in the format in which they are sent. `answers` has the same order as the
 * questions. Each one is the id of an option, or the user's own text.
 */
export function buildQuestionAnswerRecord(form: ReplyForm, answers: readonly string[]): QuestionAnswerRecord {
  return {
    questions: form.questions.map(({ question, options = [] }, index) => {
      const answer = answers[index] ?? ''
      const option = options.find(({ optionId }) => optionId.trim() === answer)
      return option
        ? { header: '', question, selected: [{ label: option.label }] }
        : { header: '', question, selected: [], customAnswer: answer }
    }),
  }
}
