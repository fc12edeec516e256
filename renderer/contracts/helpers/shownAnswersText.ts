import { QuestionAnswerRecordSchema } from '../records/threads/threadInput.ts'

/**
 * Returns the text that the timeline shows for an agent's questions and the user's answers, for copying and
 * searching.
 */
export function shownAnswersText(payload: unknown): string {
  const questions = QuestionAnswerRecordSchema.safeParse(payload).data?.questions ?? []
  const isAnswered = questions.some(({ selected, customAnswer }) => selected.length > 0 || customAnswer)
  return questions
    .flatMap(({ header, question, selected, customAnswer }) =>
      isAnswered
        ? [
            header !== question && header,
            question,
            ...selected.flatMap(({ label, description }) => [label, description]),
            customAnswer,
          ]
        : [question || header],
    )
    .filter(Boolean)
    .join('\n')
}
