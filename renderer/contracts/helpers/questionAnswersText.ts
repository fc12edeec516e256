import { QuestionAnswerRecordSchema } from '../records/threads/threadInput.ts'

/** The user's answers to an agent's questions, in a form for another agent. */
export function questionAnswersText(payload: unknown): string | undefined {
  return QuestionAnswerRecordSchema.safeParse(payload)
    .data?.questions.map(({ question, selected, customAnswer }) => {
      const chosen = selected.map(({ label, description }) =>
        description ? `${label} (${description})` : label,
      )
      return [`Question: ${question}`, `User answer: ${chosen.join(', ')}`, customAnswer]
        .filter(Boolean)
        .join('\n')
    })
    .join('\n\n')
}
