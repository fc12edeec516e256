import {
  isHandoffIntro,
  withoutHandoffIntro,
} from '../../../contracts/records/threads/handoffContextIntro.ts'
import type { MessageContentPart } from '../../../contracts/records/threads/promptSegment.ts'
import { askedQuestion } from '../../../forge/pull-requests/overlay/ask/askedQuestion.ts'
import { stripSelectorBlocks } from '../../../frame/util/selectorBlocks.ts'

/**
 * Returns the text of a message as the user wrote it. Leaves out what was added for the agent: the descriptions of
 * elements that the user has picked on a web page, the text around a question about a pull request, and the
 * introduction for an agent that takes over the thread.
 */
export const ownWords = (text: string): string =>
  askedQuestion(text) ?? withoutHandoffIntro(stripSelectorBlocks(text))

/** Returns the parts of a message that the user wrote or attached, without the introduction for the next agent. */
export function ownParts(content: readonly MessageContentPart[]): readonly MessageContentPart[] {
  const [first, ...rest] = content
  if (first?.kind !== 'text' || !isHandoffIntro(first.text)) return content
  const text = ownWords(first.text)
  if (text) return [{ ...first, text }, ...rest]
  // The introduction may be followed by the history as a file, and an empty line.
  const hasFile = rest[0]?.kind === 'file' && rest[0].source === 'attachment'
  const own = hasFile ? rest.slice(1) : rest
  return own[0]?.kind === 'text' && !own[0].text.trim() ? own.slice(1) : own
}
