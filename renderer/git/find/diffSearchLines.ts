import type { DiffLayout } from '../diff/DiffLinesView.tsx'
import { iterateDiffLines } from '../../contracts/helpers/iterateDiffLines.ts'
import { type GitDiffEntry, isEntryTooLarge, layoutOfEntry } from '../overlay/diffEntries.ts'

/* All code of the search that depends on the HTML of the diff view is in this module. */

/** `selector` finds the line's text inside the section of its file. */
export type DiffSearchLine = { selector: string; text: string }

const FILE_NAME = '[data-diff-file-name]'
const LINE_TEXT = ':is(.diff-line-content-raw, .diff-line-syntax-raw)'

/** Selects the text of a diff that a search can highlight: no line numbers, signs or notices. */
export const SEARCHED_TEXT = `${FILE_NAME}, ${LINE_TEXT}`

/**
 * Returns the lines that a file's diff would show if it were rendered. In the split layout, unchanged lines
 * appear twice.
 */
export function diffSearchLinesFromText(entry: GitDiffEntry, chosen: DiffLayout): DiffSearchLine[] {
  const lines = [{ selector: FILE_NAME, text: entry.file.path }]
  if (isEntryTooLarge(entry)) return lines
  const layout = layoutOfEntry(entry, chosen)
  for (const { text, oldNumber, newNumber } of iterateDiffLines(entry.rawDiff ?? '')) {
    if (oldNumber !== undefined && (newNumber === undefined || layout === 'split'))
      lines.push({ selector: lineSelector(layout, 'old', oldNumber), text })
    if (newNumber !== undefined) lines.push({ selector: lineSelector(layout, 'new', newNumber), text })
  }
  return lines
}

/**
 * The lines of a rendered file, including those that the user has unfolded. Undefined if no line is rendered
 * yet.
 */
export function diffSearchLinesFromDom(section: Element): DiffSearchLine[] | undefined {
  const cells = Array.from(section.querySelectorAll(LINE_TEXT)).flatMap((element) => {
    const row = element.closest<HTMLElement>('tr')
    const numbers = element.closest('td')?.previousElementSibling
    if (!row || !numbers) return []
    const numberOf = (name: string) => Number(numbers.querySelector(`[${name}]`)?.getAttribute(name))
    const isSplit = !numbers.matches('.diff-line-num')
    const isNew = isSplit ? numbers.matches('.diff-line-new-num') : numberOf('data-line-new-num') > 0
    const side = isNew ? 'new' : 'old'
    const number = numberOf(isSplit ? 'data-line-num' : `data-line-${side}-num`)
    if (!(number > 0)) return []
    const selector = lineSelector(isSplit ? 'split' : 'unified', side, number)
    return { selector, text: element.textContent, row: Number(row.dataset.line) }
  })
  if (cells.length === 0) return undefined
  // In the split layout, each side is a separate table, but users read both at once. So sort the lines by
  // row.
  cells.sort((a, b) => a.row - b.row)
  const name = section.querySelector(FILE_NAME)?.textContent
  return name ? [{ selector: FILE_NAME, text: name }, ...cells] : cells
}

export const findDiffLineRow = (section: Element, side: 'old' | 'new', line: number): Element | null =>
  section
    .querySelector(`${lineSelector('split', side, line)}, ${lineSelector('unified', side, line)}`)
    ?.closest('tr') ?? null

function lineSelector(layout: DiffLayout, side: 'old' | 'new', number: number): string {
  const numbers =
    layout === 'split'
      ? `.diff-line-${side}-num:has([data-line-num="${number}"])`
      : `.diff-line-num:has([data-line-${side}-num="${number}"])`
  return `${numbers} + td ${LINE_TEXT}`
}
