import type { ExtractedContext } from './threadInput.ts'

const OPENING = 'This task was handed off from a '

/** Some agents name a session by how its first message begins, which says nothing of the task here. */
export const isHandoffIntro = (title: string): boolean => title.startsWith(OPENING)

/** Stands before the prompt when a thread's context reaches its next agent as a file. Agents read it: it stays English. */
export function handoffContextIntro({
  sourceProvider,
  contentKind,
}: Pick<ExtractedContext, 'sourceProvider' | 'contentKind'>): string {
  const howToRead =
    contentKind === 'transcript'
      ? "The attached file is the chat history of this conversation so far. Read it in full before answering, treat it as the prior turns of this conversation, and continue the user's task from where it left off."
      : 'Use the attached context file as prior conversation context.'
  return `${OPENING}${sourceProvider} session. ${howToRead}`
}
