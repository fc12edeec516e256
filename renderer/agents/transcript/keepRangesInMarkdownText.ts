import type { RootContent } from 'mdast'
import { readMarkdown } from '../../timeline/markdown/renderer/parserBudget.ts'

export type TextRange = { start: number; end: number }

/**
 * Returns those of the ranges that are in plain text, and not in code, links, images or HTML. The ranges must
 * be in ascending order.
 */
export function keepRangesInMarkdownText<Range extends TextRange>(
  text: string,
  ranges: readonly Range[],
): Range[] {
  const last = ranges.at(-1)
  if (!last) return []
  const spans = proseSpans(mask(text.slice(0, decisiveLength(text, last.end)), ranges))
  return ranges.filter(({ start, end }) => spans.some((span) => span.start <= start && end <= span.end))
}

export function isEscapedAt(text: string, position: number): boolean {
  let start = position
  while (text[start - 1] === '\\') start--
  return (position - start) % 2 === 1
}

/**
 * Returns how much of the text must be parsed to check the ranges. The text after the last range's paragraph
 * is only needed if it may define a link. Leaving it out avoids parsing a long answer again for each streamed
 * word.
 */
function decisiveLength(text: string, position: number): number {
  const blockEnd = text.indexOf('\n\n', position)
  return blockEnd < 0 || text.includes(']:', blockEnd) ? text.length : blockEnd
}

/**
 * Replaces the text in the ranges by letters, so that it isn't parsed as Markdown. Keeps line breaks and
 * indentation, because they determine the blocks.
 */
function mask(text: string, ranges: readonly TextRange[]): string {
  let masked = ''
  for (const { start, end } of ranges) {
    const hidden = text
      .slice(start, end)
      .replace(/([ \t]*)([^\r\n]*)/g, (_, indent: string, rest: string) => indent + 'x'.repeat(rest.length))
    masked += text.slice(masked.length, start) + hidden
  }
  return masked + text.slice(masked.length)
}

const REMEMBERED_TEXTS = 8
const remembered = new Map<string, TextRange[]>()

function proseSpans(markdown: string): TextRange[] {
  let spans = remembered.get(markdown)
  if (spans) return spans
  try {
    spans = readMarkdown(markdown).children.flatMap(spansOf)
  } catch {
    // The text is too long or too deeply nested to parse, so leave it unchanged.
    spans = []
  }
  if (remembered.size === REMEMBERED_TEXTS) remembered.clear()
  remembered.set(markdown, spans)
  return spans
}

function spansOf(node: RootContent): TextRange[] {
  if (node.type === 'link' || node.type === 'linkReference') return []
  if ('children' in node) return node.children.flatMap(spansOf)
  const [start, end] = [node.position?.start.offset, node.position?.end.offset]
  return node.type === 'text' && start !== undefined && end !== undefined ? [{ start, end }] : []
}
