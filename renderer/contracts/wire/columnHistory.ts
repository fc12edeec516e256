import type { ColumnChange } from './terminalWatch.ts'

type ColumnSpan = { fromCursor: number; toCursor: number; columns: number | null }

/** Maximum number of stored width changes. Real output has far fewer. */
const MAX_COLUMN_SPANS = 4096
/** Terminals store their size in 16 bits. */
const MAX_COLUMNS = 0xffff

export function isValidColumnCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0 && (value as number) <= MAX_COLUMNS
}

export function validTerminalColumns(value: unknown): number | null {
  return isValidColumnCount(value) ? value : null
}

/**
 * Records the terminal's width for each part of its output, so that cached output can be rendered with the
 * original widths. Positions are cursors in the output stream.
 */
export class TerminalColumnHistory {
  #spans: ColumnSpan[] = []
  readonly #maxSpans: number

  constructor(maxSpans = MAX_COLUMN_SPANS) {
    if (!Number.isInteger(maxSpans) || maxSpans < 1 || maxSpans > MAX_COLUMN_SPANS) {
      throw new RangeError('Invalid terminal column history span limit.')
    }
    this.#maxSpans = maxSpans
  }

  /** Records the terminal's width for the next part of its output. Parts must be recorded in order. */
  record(fromCursor: number, toCursor: number, columns: number | null): void {
    checkCursors(fromCursor, toCursor)
    const last = this.#spans.at(-1)
    if (toCursor <= fromCursor || (last && fromCursor < last.toCursor)) {
      throw new RangeError('Terminal column history requires nonempty, append-only ranges.')
    }
    if (columns !== null && !isValidColumnCount(columns)) {
      throw new RangeError('Invalid terminal column count.')
    }
    if (last && last.toCursor === fromCursor && last.columns === columns) {
      last.toCursor = toCursor
      return
    }
    this.#spans.push({ fromCursor, toCursor, columns })
    if (this.#spans.length > this.#maxSpans) this.#spans.shift()
  }

  /**
   * Adds the width changes that a host reports for a part of the terminal's output. Ignores the whole list if
   * one of them is implausible.
   */
  recordChanges(fromCursor: number, toCursor: number, changes: readonly ColumnChange[] = []): void {
    checkRange(fromCursor, toCursor)
    if (toCursor === fromCursor || !changes.every(isPlausibleChange)) return

    let position = fromCursor
    let columns: number | null = null
    const recordUpTo = (cursor: number) => {
      // Don't record parts of the output whose width is unknown.
      if (columns !== null && cursor > position) this.record(position, cursor, columns)
      position = cursor
    }
    for (const change of changes) {
      if (change.fromCursor >= toCursor) break
      if (change.fromCursor > fromCursor) recordUpTo(change.fromCursor)
      columns = change.columns
    }
    recordUpTo(toCursor)
  }

  /**
   * Returns how the terminal's width changed in a part of its output, starting with the width at its
   * beginning.
   */
  snapshot(fromCursor: number, toCursor: number): ColumnChange[] {
    checkRange(fromCursor, toCursor)
    if (toCursor === fromCursor) return []
    const changes: ColumnChange[] = []
    const emit = (cursor: number, columns: number | null) => {
      const last = changes.at(-1)
      if (!last || last.columns !== columns) changes.push({ fromCursor: cursor, columns })
    }
    let position = fromCursor
    for (const span of this.#spans) {
      if (span.toCursor <= fromCursor) continue
      if (span.fromCursor >= toCursor) break
      const start = Math.max(fromCursor, span.fromCursor)
      if (start > position) emit(position, null)
      emit(start, span.columns)
      position = Math.min(toCursor, span.toCursor)
    }
    if (position < toCursor) emit(position, null)
    return changes
  }
}

function isPlausibleChange(
  { fromCursor, columns }: ColumnChange,
  index: number,
  changes: readonly ColumnChange[],
): boolean {
  const isInOrder = fromCursor >= (changes[index - 1]?.fromCursor ?? 0)
  return Number.isSafeInteger(fromCursor) && isInOrder && (columns === null || isValidColumnCount(columns))
}

function checkRange(fromCursor: number, toCursor: number): void {
  checkCursors(fromCursor, toCursor)
  if (toCursor < fromCursor) throw new RangeError('Invalid terminal column history range.')
}

function checkCursors(...cursors: number[]): void {
  if (!cursors.every((cursor) => Number.isSafeInteger(cursor) && cursor >= 0)) {
    throw new RangeError('Invalid terminal output cursor.')
  }
}
