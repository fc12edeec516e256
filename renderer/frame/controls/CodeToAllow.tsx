import { showHidden } from '../text/showHidden.ts'
import { t } from '../text/t.ts'

/**
 * Shows code that runs once the user allows it. Marks invisible characters, and replaces long runs of spaces
 * or empty lines with a note, because they could push a harmful part out of sight.
 */
export function CodeToAllow({ text }: { text: string }) {
  return splitAtGaps(showHidden(text)).map((part, index) =>
    typeof part === 'string' ? (
      part
    ) : (
      <span key={index} className="font-sans text-muted italic">
        {part.lines > 0
          ? t('{count, plural, one {# empty line} other {# empty lines}}', { count: part.lines })
          : t('{count, plural, one {# space} other {# spaces}}', { count: part.blanks })}
      </span>
    ),
  )
}

type Gap = { lines: number; blanks: number }

const LONGEST_GAP = { lines: 2, blanks: 40 }

/**
 * Splits code at long runs of spaces or empty lines, which could push a part of it out of sight. Keeps the
 * line breaks around them, and the indentation after them.
 */
export function splitAtGaps(code: string): (string | Gap)[] {
  const text = code.trimEnd().replace(/^\s*\n/, '')
  const parts: (string | Gap)[] = []
  let end = 0
  for (const { 0: blank, index } of text.matchAll(/\s{4,}/g)) {
    const lines = blank.split('\n')
    const emptyLines = lines.length - 2
    if (emptyLines > LONGEST_GAP.lines) {
      const indent = lines.at(-1)!.slice(0, LONGEST_GAP.blanks)
      parts.push(`${text.slice(end, index)}\n`, { lines: emptyLines, blanks: 0 }, `\n${indent}`)
    } else if (blank.length > LONGEST_GAP.blanks) {
      parts.push(`${text.slice(end, index)} `, { lines: 0, blanks: blank.length }, ' ')
    } else continue
    end = index + blank.length
  }
  return [...parts, text.slice(end)]
}
