import type { ExtractedContext } from '../../contracts/records/threads/threadInput.ts'

/** Stands before the prompt when a thread's context reaches its next agent as a file. Agents read it: it stays English. */
export function handoffContextIntro({
  sourceProvider,
  contentKind,
}: Pick<ExtractedContext, 'sourceProvider' | 'contentKind'>): string {
  const howToRead =
    contentKind === 'transcript'
      ? "The attached file is the chat history of this conversation so far. Read it in full before answering, treat it as the prior turns of this conversation, and continue the user's task from where it left off."
      : 'Use the attached context file as prior conversation context.'
  return `This task was handed off from a ${sourceProvider} session. ${howToRead}`
}
