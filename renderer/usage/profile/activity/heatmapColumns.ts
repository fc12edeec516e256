import { dayNumber } from '../../../contracts/records/usage/activityDays.ts'
import type { HeatmapCell } from '../../../contracts/records/usage/profile.ts'

export type HeatmapColumns = {
  /** The weeks, each from Sunday to Saturday. */
  columns: (HeatmapCell | undefined)[][]
  monthLabels: (string | undefined)[]
}

/** The minimum number of columns between two names of months, so that they don't overlap. */
const LABEL_DISTANCE = 3

export function buildHeatmapColumns(
  cells: readonly HeatmapCell[],
  monthNames: readonly string[],
): HeatmapColumns {
  const first = cells[0]
  const slots: (HeatmapCell | undefined)[] = [
    ...Array.from({ length: first ? weekday(first.day) : 0 }, () => undefined),
    ...cells,
  ]
  while (slots.length % 7 > 0) slots.push(undefined)
  const columns = Array.from({ length: slots.length / 7 }, (_, week) => slots.slice(week * 7, week * 7 + 7))

  const months = columns.map((column) => {
    const cell = column.find((slot) => slot !== undefined)
    return cell && Number(cell.day.split('-')[1] ?? 1) - 1
  })
  let lastMonth: number | undefined
  let lastLabelled = -LABEL_DISTANCE
  const monthLabels = months.map((month, index) => {
    if (month === undefined || month === lastMonth) return undefined
    lastMonth = month
    // Leave out the first month's name if the month ends within two weeks, because it would hide the next
    // name.
    const endsSoon =
      index === 0 && months.slice(1, LABEL_DISTANCE).some((next) => next !== undefined && next !== month)
    if (index - lastLabelled < LABEL_DISTANCE || endsSoon) return undefined
    lastLabelled = index
    return monthNames[month]
  })
  return { columns, monthLabels }
}

/** Returns the day of the week, with 0 for Sunday. Day 0, 1 January 1970, was a Thursday. */
const weekday = (day: string): number => (((dayNumber(day) + 4) % 7) + 7) % 7
