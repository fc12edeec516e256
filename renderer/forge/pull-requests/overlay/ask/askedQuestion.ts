import { PR_QUESTION_OPENING } from '../../../../contracts/records/threads/prQuestionOpening.ts'

/** The heading above the user's own question, at the end of a prompt about a pull request. */
export const QUESTION_HEADING = 'My question'

/**
 * Extracts the user's question from the prompt that was built for the agent. Undefined for any other message.
 */
export function askedQuestion(message: string): string | undefined {
  if (!message.startsWith(PR_QUESTION_OPENING)) return undefined
  const own = message.slice(message.lastIndexOf(`\n${QUESTION_HEADING}:\n`))
  return /:\n(`{3,})text\n([\s\S]+)\n\1$/.exec(own)?.[2]
}
