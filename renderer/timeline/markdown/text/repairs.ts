import { matchProjectPathRef } from '../../projectPathRef.ts'
import { closesFence, linesOf, mapOutsideFences, readFence, type Fence } from './fences.ts'
import { rewriteLinkTargets } from './rewriteLinkTargets.ts'

/* Fixes common mistakes of agents that would break a whole table, or the rest of an answer. */

const SEPARATOR_CELL = /^(:?)-{3,}(:?)$/

/**
 * Fixes tables that Markdown wouldn't recognise: the separator row must have as many cells as the header, and
 * a bar within code must not end its cell.
 */
export function repairTableRows(text: string): string {
  if (!text.includes('|')) return text
  return mapOutsideFences(text, (lines) =>
    lines.map((line, index) => escapeCodeBars(fitSeparator(line, lines[index - 1] ?? ''))).join(''),
  )
}

const escapeCodeBars = (line: string) =>
  /^\s*\|.*`.*\|\s*$/.test(line)
    ? line.replace(/(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)/g, (code) => code.replace(/(?<!\\)\|/g, '\\|'))
    : line

function fitSeparator(line: string, header: string): string {
  if (!line.includes('|') || !line.includes('---')) return line
  if (!header.includes('|') || !/[^\s|:-]/.test(header)) return line
  const cells = cellsOf(line)
  const { length } = cellsOf(header)
  if (length === cells.length || !cells.every((cell) => SEPARATOR_CELL.test(cell))) return line
  const fitted = Array.from(
    { length },
    (_, index) => cells[index]?.replace(SEPARATOR_CELL, '$1---$2') ?? '---',
  )
  return `${/^ */.exec(line)![0]}| ${fitted.join(' | ')} |${/[\r\n]*$/.exec(line)![0]}`
}

const cellsOf = (row: string) =>
  row
    .trim()
    .replace(/^\||\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim())

export function repairDoubleBacktickFences(text: string): string {
  if (!/^ {0,3}``[ \t]*$/m.test(text)) return text
  let open: Fence | undefined
  return linesOf(text)
    .map((written) => {
      const line =
        open?.marker === '`' && open.length === 3
          ? written.replace(/^( {0,3})``[ \t]*(?=[\r\n]|$)/, '$1```')
          : written
      if (!open) open = readFence(line)
      else if (closesFence(line, open)) open = undefined
      return line
    })
    .join('')
}

/**
 * Fixes links to files with spaces in their path. A space ends the address, so the whole link would be shown
 * as text.
 */
export const repairLinksToFiles = (text: string): string =>
  rewriteLinkTargets(text, ({ target, before }) =>
    // Skips code such as `sizes[i](width, height/rows.length)`.
    !/[a-z\d)\]]/i.test(before) && isPathWithBlanks(target) ? target : undefined,
  )

/** Whether the text is a path with spaces, and not a remark in parentheses. */
const isPathWithBlanks = (target: string) =>
  target.includes(' ') &&
  !/["<>]|(?<!^file):\/\//i.test(target) &&
  (ABSOLUTE_OR_WITH_ENDING.test(target) || matchProjectPathRef(target.replaceAll(' ', '_')) !== undefined)

const ABSOLUTE_OR_WITH_ENDING =
  /^(?:file:\/\/|~|[a-z]:)?[/\\][^/\\]+[/\\]|[/\\].*\.\w+(?:(?::|#L)\d[\dCL:-]*)?$/i
