import { QuestionAnswerRecordSchema } from '../records/threads/threadInput.ts'

/** The text of the timeline row with the answers to an agent's questions, in the same order. */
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
