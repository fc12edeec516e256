import { isEmphasis } from './meantMarks.ts'

/** Plain text, or the text between marks. Code contains only text. */
export type InlinePart = string | { mark: 'code' | 'strong' | 'em'; parts: InlinePart[] }

/**
 * Matches marks with the text between them. Emphasis may contain code, but marks inside code are plain text.
 */
const MARKED =
  /(?<![`\w])(`+)(?!`)([^]*?[^`])\1(?![`\w])|(?<!\*)(\*\*?)(?![*\s])((?:`[^`]+`|[^*`])+)(?<!\s)\3(?!\*)/g

/**
 * Longer lines aren't parsed, because finding the end of each mark takes time that grows with the square of
 * the length.
 */
const LONGEST_LINE = 4000

/**
 * Parses the inline markup of an agent's short text, such as a question, an option or a step. Only accepts
 * marks that are clearly meant as markup.
 */
export function splitInlineMarks(text: string): InlinePart[] {
  if (text.length > LONGEST_LINE) return [text]
  const parts: InlinePart[] = []
  let end = 0
  for (const match of text.matchAll(MARKED)) {
    const [whole, , code, stars, content = ''] = match
    const start = match.index
    const after = text[start + whole.length] ?? ''
    const before = text[start - 1] ?? ''
    if (stars && !isEmphasis({ before, content, after, isStrong: stars === '**' })) continue
    if (start > end) parts.push(text.slice(end, start))
    parts.push(
      stars
        ? { mark: stars === '**' ? 'strong' : 'em', parts: splitInlineMarks(content) }
        : { mark: 'code', parts: [code!.replace(/^ (.*\S.*) $/s, '$1')] },
    )
    end = start + whole.length
  }
  if (end < text.length) parts.push(text.slice(end))
  return parts
}

/** Removes the Markdown marks from a line, for places that can only show text, such as tooltips. */
export const withoutInlineMarks = (text: string): string => textOf(splitInlineMarks(text))

const textOf = (parts: readonly InlinePart[]): string =>
  parts.map((part) => (typeof part === 'string' ? part : textOf(part.parts))).join('')
