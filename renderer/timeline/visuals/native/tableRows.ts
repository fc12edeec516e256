/*
 * Prepares a table block for the screen and for spreadsheets. `tableRows` evaluates the formulas
 * with the current inputs, filters by the formatted texts and sorts by the raw values, and
 * `tableAsText` writes cells as lines separated by tabs.
 */
import type { VisualUiViewState } from '../visualViewState.ts'
import { evaluateNativeVisualFormula, nativeValueFormatter, NO_VALUE, type InputValues } from './formulas.ts'
import type { BlockOf } from './nativeVisualSpec.ts'

export type TableView = VisualUiViewState['tables'][number][1]
type Cell = string | number | null
/**
 * `index` is the row's place in the block and survives filtering and sorting.
 */
type Row = { index: number; cells: Cell[]; texts: string[] }

/** Returns the rows as the user has filtered and sorted them. */
export function tableRows(
  { columns, rows }: BlockOf<'table'>,
  inputs: InputValues,
  { query, sort }: TableView,
  locale: string,
): Row[] {
  const formatters = columns.map(({ format }) => nativeValueFormatter(format, locale))
  // An empty query matches all rows, because every text includes the empty string.
  const wanted = query.trim().toLocaleLowerCase(locale)
  const shown = rows
    .map((row, index) => {
      const cells = row.map((cell) =>
        typeof cell === 'string' ? cell : evaluateNativeVisualFormula(cell, inputs),
      )
      return {
        index,
        cells,
        texts: cells.map((cell, column) => (typeof cell === 'string' ? cell : formatters[column]!(cell))),
      }
    })
    .filter(({ texts }) => texts.some((text) => text.toLocaleLowerCase(locale).includes(wanted)))
  // A stored sort may name a column that the table doesn't have, and is then ignored.
  if (!sort || sort.column >= columns.length) return shown

  const collator = new Intl.Collator(locale, { numeric: true, sensitivity: 'base' })
  const rank = (cell: Cell) => (cell === null || cell === '' ? 2 : typeof cell === 'string' ? 1 : 0)
  const compare = (a: Cell, b: Cell) =>
    typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b))
  return shown.toSorted((first, second) => {
    const [a, b] = [first.cells[sort.column] ?? null, second.cells[sort.column] ?? null]
    // The direction turns only the comparison, not the rank, so empty cells stay last either way:
    // 3, "", 10 and "n/a" in descending order give 10, 3, "n/a", "".
    return rank(a) - rank(b) || compare(a, b) * (sort.direction === 'descending' ? -1 : 1)
  })
}

/**
 * Returns the table as text for spreadsheets. Those would run a text that starts like a formula, so it gets
 * an apostrophe.
 */
export function tableAsText(lines: readonly (readonly Cell[])[]): string {
  function write(cell: Cell): string {
    // Numbers are written unformatted and get no apostrophe, so -5 stays a number.
    if (typeof cell !== 'string') return String(cell ?? NO_VALUE)
    const text = /^\s*[=+@-]/.test(cell) ? `'${cell}` : cell
    return /[\t\r\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  return lines.map((cells) => cells.map(write).join('\t')).join('\n')
}
