import { isEmphasis } from '../../markdown/text/meantMarks.ts'
import { closesFence, linesOf, readFence } from '../../markdown/text/fences.ts'
import type { PromptChip, PromptChipSegment } from './promptChips.ts'

export type MessagePiece =
  | { kind: 'text' | 'strong' | 'code'; text: string }
  | { kind: 'link'; text: string; href: string }
  | { kind: 'chip'; chip: PromptChip }

/** `hang` is how far the text of a list item is indented, in characters. */
export type MessageBlock =
  | { kind: 'line'; pieces: MessagePiece[]; hang: number }
  | { kind: 'fence'; text: string; lang: string }

/**
 * Stands for a chip, such as a file or a skill, while the text is parsed. Texts never contain this character,
 * because Unicode reserves it for internal use.
 */
const CHIP = '\u{fdd0}'
const MARKED =
  /(?<!`)(`+)(?!`)([^\n]*?[^`\n])\1(?!`)|\*\*(?!\s)([^\n*]*[^\s*])\*\*|(?<![\p{L}\p{N}_\])!])\[([^\][\n]+)\]\((https?:\/\/[^\s()]*(?:\([^\s()]*\)[^\s()]*)*)\)/gu

/**
 * Shows a user's message exactly as it was written, because it may be code that was pasted without a fence.
 * Only fences, whole words in bold, and links with a label lose their marks. `isCut` means that this is the
 * beginning of a longer text.
 */
export function layOutMessage(segments: readonly PromptChipSegment[], isCut = false): MessageBlock[] {
  const chips = segments.flatMap(({ chip }) => chip ?? [])
  const text = segments.map((segment) => (segment.chip ? CHIP : segment.text.replaceAll(CHIP, ''))).join('')
  const lines = linesOf(text)
  const blocks: MessageBlock[] = []
  for (let index = 0; index < lines.length; index++) {
    const fence = readFence(lines[index]!)
    const closing = fence ? lines.findIndex((line, at) => at > index && closesFence(line, fence)) : -1
    if (fence && (closing > 0 || isCut)) {
      const end = closing > 0 ? closing : lines.length
      const code = lines.slice(index + 1, end).join('')
      const spelled = code.replaceAll(CHIP, () => chipText(chips.shift()!))
      blocks.push({ kind: 'fence', text: spelled.replace(/\r?\n$/, ''), lang: fence.info.split(/\s/)[0]! })
      index = end
    } else {
      const line = lines[index]!.replace(/[\r\n]+$/, '')
      const hang = /^\s*(?:[-*+•]|\d{1,3}[.)]) (?=\S)/.exec(line)?.[0].length ?? 0
      blocks.push({ kind: 'line', hang, pieces: readLine(line, chips) })
    }
  }
  return blocks
}

function readLine(line: string, chips: PromptChip[]): MessagePiece[] {
  const pieces: MessagePiece[] = []
  const add = (kind: 'text' | 'strong' | 'code', text: string) => {
    for (const [index, part] of text.split(CHIP).entries()) {
      if (index > 0) pieces.push({ kind: 'chip', chip: chips.shift()! })
      // A review comment in the message is shown on separate lines. Remove the space after it, which would
      // otherwise begin the next line.
      const shown = isComment(pieces.at(-1)) ? part.trimStart() : part
      if (shown) pieces.push({ kind, text: shown })
    }
  }
  let end = 0
  for (const match of line.matchAll(MARKED)) {
    const [whole, ticks, , strong, label, href] = match
    const [before, after] = [line[match.index - 1] ?? '', line[match.index + whole.length] ?? '']
    if (strong && !isWholeWords({ before, content: strong, after })) continue
    add('text', line.slice(end, match.index))
    end = match.index + whole.length
    if (ticks) add('code', whole)
    else if (strong) add('strong', strong)
    else pieces.push({ kind: 'link', text: label!, href: href! })
  }
  add('text', line.slice(end))
  return pieces
}

const isComment = (piece: MessagePiece | undefined) =>
  piece?.kind === 'chip' && piece.chip.kind === 'diff_comment'

const isWholeWords = (pair: { before: string; content: string; after: string }) =>
  isEmphasis({ ...pair, isStrong: true }) && /^[\p{L}\p{N}"'“‘(]/u.test(pair.content)

function chipText(chip: PromptChip): string {
  switch (chip.kind) {
    case 'file':
      return chip.path
    case 'command':
      return `/${chip.command}`
    case 'thread':
      return `@${chip.title}`
    case 'diff_comment':
      return chip.block.body
    default:
      return `@${chip.name}`
  }
}
