import type { ExtractedContext } from './threadInput.ts'

const OPENING = 'This task was handed off from a '

/**
 * Whether a session's title is only the start of the message that hands a thread over to another agent. Some
 * agents use the first message as the title, but this message says nothing about the task.
 */
export const isHandoffIntro = (title: string): boolean => title.startsWith(OPENING)

const READ_HISTORY =
  "The attached file is the chat history of this conversation so far. Read it in full before answering, treat it as the prior turns of this conversation, and continue the user's task from where it left off."
const USE_CONTEXT = 'Use the attached context file as prior conversation context.'

/**
 * Returns the message as the user wrote it, without the introduction for an agent that takes over the thread.
 */
export function withoutHandoffIntro(text: string): string {
  const end = text.startsWith(OPENING) && [READ_HISTORY, USE_CONTEXT].find((intro) => text.includes(intro))
  return end ? text.slice(text.indexOf(end) + end.length).trimStart() : text
}

/**
 * Returns the start of the prompt for an agent that takes over a thread and gets the earlier conversation as
 * a file. Agents read this text, so it isn't translated.
 */
export function handoffContextIntro({
  sourceProvider,
  contentKind,
}: Pick<ExtractedContext, 'sourceProvider' | 'contentKind'>): string {
  const howToRead = contentKind === 'transcript' ? READ_HISTORY : USE_CONTEXT
  return `${OPENING}${sourceProvider} session. ${howToRead}`
}
