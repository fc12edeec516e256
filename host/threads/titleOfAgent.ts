import { plainWords } from '../../renderer/contracts/helpers/plainWords.ts'
import { isHandoffIntro } from '../../renderer/contracts/records/threads/handoffContextIntro.ts'
import { PR_QUESTION_OPENING } from '../../renderer/contracts/records/threads/prQuestionOpening.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { plainTitle } from '../agents/plainTitle.ts'
import { messageText } from '../history/messageText.ts'
import { toldComment } from './promptInput.ts'

/**
 * The first words of each text that the host or the client adds to the user's message. If an agent's title
 * for the conversation contains such a text, it is removed.
 */
const TOLD_BESIDE = [
  'The user wants you to remember this',
  'The user looks at this page in the browser',
  'The user attached these pictures',
  'The user attached these files',
  'The conversation so far, which you have no memory of',
  'Background from another conversation',
  'What was said in the conversation that the user mentions',
  'This conversation is shown in Quorvane',
  'You lead a crew of agents',
  'You no longer lead a crew',
  PR_QUESTION_OPENING,
]
/**
 * Some agents use the start of the prompt as the title, and may cut it off within a text that the host has
 * added. The title then ends with the first characters of that text. They are only removed if there are at
 * least this many, because fewer could be the user's own words.
 */
const SHORTEST_REST = 12
/**
 * A link to a file, as the program that connects Claude writes it into the message. A title may end within
 * the link's path.
 */
const FILE_LINK = /\[@[^\]\n]+\]\(file:(?:[^()\s]|\([^()\s]*\))*(?:\)|$)/g

/**
 * Cleans the title that an agent gives to a conversation. Some agents take the first words of the prompt,
 * including texts that the host has added. Returns only what the user wrote before those, or undefined if
 * nothing is left. A title that consists of attached files doesn't count either.
 */
export function titleOfAgent(given: string): string | undefined {
  if (given.replace(FILE_LINK, '').trim() === '') return undefined
  const title = plainTitle(given)
  if (isHandoffIntro(title)) return undefined
  const words = title.replace(/\s*(…|\.\.\.)$/, '')
  const ends = TOLD_BESIDE.flatMap((opening) => {
    const at = title.indexOf(opening)
    if (at >= 0) return at
    for (let length = Math.min(opening.length, words.length); length >= SHORTEST_REST; length -= 1)
      if (words.endsWith(opening.slice(0, length))) return words.length - length
    return []
  })
  return title.slice(0, Math.min(title.length, ...ends)).trim() || undefined
}

/**
 * Whether the title is only a copy of this message, or of its start. Claude names an untitled session after
 * the latest message, up to the first file in it. That would rename a well-titled conversation to "Yes, go
 * on".
 */
export function isNamedAfter({ payload }: HostRuntimeItem, title: string): boolean {
  const content = (payload.content ?? []) as MessageContentPart[]
  const start = title.replace(/\s*(…|\.\.\.)$/, '')
  const name = wordsAlone(start)
  const ends = content.flatMap((part, position) => (part.kind === 'file' ? position : []))
  return [...ends, content.length].some((end) => {
    const words = wordsAlone(content.slice(0, end).map(toldText).join(''))
    return start === title ? words === name : words.startsWith(name)
  })
}

function toldText(part: MessageContentPart): string {
  if (part.kind === 'file' || part.kind === 'image') return ''
  if (part.kind === 'diff_comment') return toldComment(part)
  return part.kind === 'skill' ? part.invocation : messageText([part])
}

/**
 * Removes everything but letters and digits, to compare titles with messages. Titles lack the messages'
 * Markdown, and some have links in place of files.
 */
const wordsAlone = (text: string) =>
  plainWords(text)
    .replace(/\[?@\S+/g, '')
    .replace(/[^\p{L}\p{N}]+/gu, '')
