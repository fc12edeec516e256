import { PR_QUESTION_OPENING } from '../../../../contracts/records/threads/prQuestionOpening.ts'

/** Heads the user's own words at the end of a prompt about a pull request. */
export const QUESTION_HEADING = 'My question'

/** What the user asked: the prompt around it is for the agent. Nothing for a message of any other kind. */
export function askedQuestion(message: string): string | undefined {
  if (!message.startsWith(PR_QUESTION_OPENING)) return undefined
  const own = message.slice(message.lastIndexOf(`\n${QUESTION_HEADING}:\n`))
  return /:\n(`{3,})text\n([\s\S]+)\n\1$/.exec(own)?.[2]
}
