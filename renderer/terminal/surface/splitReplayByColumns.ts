/*
 * Turns the cursors of width changes into offsets in the text and cuts there, so that each piece
 * carries its column count.
 */
import { TerminalColumnHistory } from '../../contracts/wire/columnHistory.ts'
import type { ColumnChange } from '../../contracts/wire/terminalWatch.ts'

export type ReplayPiece = { data: string; columns?: number | undefined }

/**
 * Splits recorded output at the positions where the terminal's width changed, but never within a character.
 */
export function splitReplayByColumns(
  text: string,
  fromCursor: number,
  changes?: readonly ColumnChange[],
): ReplayPiece[] {
  const history = new TerminalColumnHistory()
  history.recordChanges(fromCursor, fromCursor + text.length, changes)
  const points = history.snapshot(fromCursor, fromCursor + text.length)
  const offsets = points.map((point) => {
    const offset = point.fromCursor - fromCursor
    // Above 0xffff, the offset lies between a surrogate pair's halves: for '🌱' at 0, offset 1
    // becomes 2. Offset 0 has nothing before it, hence the 0.
    return (text.codePointAt(offset - 1) ?? 0) > 0xffff ? offset + 1 : offset
  })
  return points
    .map(({ columns }, index) => ({
      data: text.slice(offsets[index], offsets[index + 1]),
      columns: columns ?? undefined,
    }))
    .filter(({ data }) => data !== '')
}
