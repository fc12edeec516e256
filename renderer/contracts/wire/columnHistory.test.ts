/*
 * Checks how the widths of terminal output are stored and read back. Most tests build a history
 * from spans through `record`, then compare a snapshot or the error thrown. The last table passes
 * a host's list of changes through `recordChanges` instead.
 */
import { expect, it } from 'vitest'
import { TerminalColumnHistory } from './columnHistory.ts'
import type { ColumnChange } from './terminalWatch.ts'

/**
 * The end is exclusive, so a span that starts where the previous one ends doesn't overlap it.
 */
type Span = [from: number, to: number, columns: number | null]

function historyOf(spans: Span[], maxSpans?: number): TerminalColumnHistory {
  const history = new TerminalColumnHistory(maxSpans)
  for (const span of spans) history.record(...span)
  return history
}
const changes = (...list: [number, number | null][]): ColumnChange[] =>
  list.map(([fromCursor, columns]) => ({ fromCursor, columns }))

// A snapshot has an entry only where the width changes. Null stands for a part whose width is
// unknown, whether it was recorded as null or not at all.
it.each<[string, Span[], [number, number], ColumnChange[]]>([
  [
    'joins adjacent parts with the same width',
    [
      [0, 10, 80],
      [10, 20, 80],
      [20, 30, 100],
    ],
    [0, 30],
    changes([0, 80], [20, 100]),
  ],
  [
    'reports gaps',
    [
      [5, 10, 80],
      [20, 25, 80],
    ],
    [0, 30],
    changes([0, null], [5, 80], [10, null], [20, 80], [25, null]),
  ],
  [
    'treats an unknown width like a gap',
    [
      [0, 5, null],
      [8, 9, 80],
    ],
    [0, 9],
    changes([0, null], [8, 80]),
  ],
  ['can start in the middle of a part', [[5, 10, 80]], [7, 8], changes([7, 80])],
  ['reports nothing for an empty range', [[5, 10, 80]], [7, 7], []],
])('the width history of a terminal %s', (_name, spans, range, expected) => {
  expect(historyOf(spans).snapshot(...range)).toEqual(expected)
})

it('drops the oldest widths beyond the limit', () => {
  // The third span exceeds the limit of 2, so the span from 0 to 1 is dropped and reads as
  // unknown.
  const history = historyOf(
    [
      [0, 1, 80],
      [1, 2, 90],
      [2, 3, 80],
    ],
    2,
  )
  expect(history.snapshot(0, 3)).toEqual(changes([0, null], [1, 90], [2, 80]))
})

// The first span ends at 12, so a start at 11 overlaps it. 2 ** 53 is just above the largest safe
// integer.
it.each<[string, string, Span]>([
  ['a part that overlaps the previous one', 'append-only', [11, 13, 80]],
  ['an empty part', 'append-only', [12, 12, 80]],
  ['a width of 0', 'column count', [12, 13, 0]],
  ['a width of 80.5', 'column count', [12, 13, 80.5]],
  ['a position that is too large', 'cursor', [12, 2 ** 53, 80]],
])('the width history of a terminal rejects %s', (_name, message, span) => {
  expect(() => historyOf([[0, 12, 80], span])).toThrow(new RegExp(message))
})

it.each<[string, ColumnChange[], ColumnChange[]]>([
  ['records only known widths', changes([0, 80], [50, null]), changes([10, 80], [50, null])],
  [
    'uses the last width before the range',
    changes([0, 80], [10, 90], [10, 100], [200, 5]),
    changes([10, 100]),
  ],
  ['ignores changes that are out of order', changes([0, 80], [50, 90], [40, 100]), changes([10, null])],
  ['ignores invalid widths', changes([0, 80], [50, -1]), changes([10, null])],
])('given the width history of a host, %s', (_name, sent, expected) => {
  const history = new TerminalColumnHistory()
  // Changes up to position 10 only set the starting width, and the last of them wins. One at 200
  // is past the end. A single bad entry discards the whole list, which leaves the range unknown.
  history.recordChanges(10, 100, sent)
  expect(history.snapshot(10, 100)).toEqual(expected)
})
