import { closesEmphasis, opensEmphasis } from './meantMarks.ts'

/** A text, or what stands between marks. Code has its text alone. */
export type InlinePart = string | { mark: 'code' | 'strong' | 'em'; parts: InlinePart[] }

/** Code may stand in emphasis, and a mark in code is none. */
const MARKED =
  /(?<![`\w])(`+)(?!`)([^]*?[^`])\1(?![`\w])|(?<!\*)(\*\*?)(?![*\s])((?:`[^`]+`|[^*`])+)(?<!\s)\3(?!\*)/g

/** To seek the end of each mark takes the square of the length. */
const LONGEST_LINE = 4000

/** For a line of an agent's that is no document: a question, an option, a step. Only what is plainly meant as a mark is one. */
export function splitInlineMarks(text: string): InlinePart[] {
  if (text.length > LONGEST_LINE) return [text]
  const parts: InlinePart[] = []
  let end = 0
  for (const match of text.matchAll(MARKED)) {
    const [whole, , code, stars, content = ''] = match
    const start = match.index
    const after = text[start + whole.length] ?? ''
    if (stars) {
      const isStrong = stars === '**'
      const opens = opensEmphasis({ before: text[start - 1] ?? '', after: content[0] ?? '', isStrong })
      if (!opens || !closesEmphasis({ before: content.at(-1) ?? '', after, isStrong })) continue
    }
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

/** For places that hold nothing but text, such as tooltips. */
export const withoutInlineMarks = (text: string): string => textOf(splitInlineMarks(text))

const textOf = (parts: readonly InlinePart[]): string =>
  parts.map((part) => (typeof part === 'string' ? part : textOf(part.parts))).join('')
