import type { ExtractedContext } from './threadInput.ts'

const OPENING = 'This task was handed off from a '
const HISTORY_OPENING = 'You continue the conversation of another agent. This is its history.'
const HISTORY_END = '[end of the history]'

/**
 * Whether a text begins like the message that hands a thread over to another agent. Also used for titles: some
 * agents use the first message as the session's title, but this message says nothing about the task.
 */
export const isHandoffIntro = (text: string): boolean =>
  text.startsWith(OPENING) || text.startsWith(HISTORY_OPENING)

const READ_HISTORY =
  "The attached file is the chat history of this conversation so far. Read it in full before answering, treat it as the prior turns of this conversation, and continue the user's task from where it left off."
const USE_CONTEXT = 'Use the attached context file as prior conversation context.'

/**
 * Returns the message as the user wrote it, without the introduction for an agent that takes over the thread.
 */
export function withoutHandoffIntro(text: string): string {
  if (!isHandoffIntro(text)) return text
  const ends = text.startsWith(OPENING) ? [READ_HISTORY, USE_CONTEXT] : [HISTORY_END]
  const end = ends.find((intro) => text.includes(intro))
  if (!end) return text
  // The history may contain the end of an earlier one.
  const at = end === HISTORY_END ? text.lastIndexOf(end) : text.indexOf(end)
  return text.slice(at + end.length).trimStart()
}

/** Returns the start of the prompt if the earlier conversation can't be sent as a file. */
export const handoffHistoryIntro = (history: string): string =>
  `${HISTORY_OPENING}\n\n${history}\n\n${HISTORY_END}`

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
