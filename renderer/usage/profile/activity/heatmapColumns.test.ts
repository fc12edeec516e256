/*
 * Tests how buildHeatmapColumns pads the first week and which weeks get the name of a month.
 */
import { expect, it } from 'vitest'
import { heatmap } from '../../testing/stats.ts'
import { buildHeatmapColumns } from './heatmapColumns.ts'

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

/** Returns the names of months above the weeks as one string, with a dot for each week without a name. */
function labels(firstDay: string, days: number): string {
  const { cells } = heatmap(
    firstDay,
    Array.from({ length: days }, () => 1),
  )
  return buildHeatmapColumns(cells, MONTHS)
    .monthLabels.map((label) => label ?? '.')
    .join('')
}

it.each([
  ['2025-03-02', 0, 'a Sunday'],
  ['2025-03-01', 6, 'a Saturday'],
])('puts %s in row %i of the heatmap, because it is %s', (day, slot) => {
  const { columns } = buildHeatmapColumns(heatmap(day, [1, 1]).cells, MONTHS)
  // Padding is undefined, so the first truthy slot is the first day, and its index is the weekday
  // counted from Sunday.
  expect(columns[0]!.findIndex(Boolean)).toBe(slot)
  expect(columns.every((column) => column.length === 7)).toBe(true)
})

// A week belongs to the month of its first day. In the first case the week of 30 March still
// counts as March, so Apr stands above the sixth column, which starts on 6 April.
it.each([
  ['shows each month above its first week', '2025-03-02', 65, 'Mar....Apr...May'],
  ['omits a month that ends in its first week', '2025-02-23', 40, '.Mar....'],
  ['shows no months in an empty year', '2025-03-02', 0, ''],
])('the heatmap %s', (_name, firstDay, days, expected) => {
  expect(labels(firstDay, days)).toBe(expected)
})
