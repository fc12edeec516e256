import { QuestionAnswerRecordSchema } from '../records/threads/threadInput.ts'

/** Returns an agent's questions and the user's answers as text that another agent can continue from. */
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
