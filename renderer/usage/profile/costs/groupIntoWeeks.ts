import { dayNumber, dayOfNumber } from '../../../contracts/records/usage/activityDays.ts'
import type { CostTotals, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { addCostTotals } from '../../statistics/mergeCosts.ts'
import { mergeByKey } from '../../statistics/rankings.ts'

export type DailyCosts = Pick<ProfileCostStats, 'days' | 'dayProviders' | 'dayModels'>

/** A chart with more days than this is unreadable, so it shows weeks. */
const MOST_DAYS = 92

export const isShownByWeeks = ({ days }: DailyCosts): boolean =>
  days.length > 0 && dayNumber(days.at(-1)!.day) - dayNumber(days[0]!.day) > MOST_DAYS

/** Sums up each week. Its `day` is the Monday. */
export function groupIntoWeeks({ days, dayProviders, dayModels }: DailyCosts): DailyCosts {
  return {
    days: sumWeeks(days, () => ''),
    ...(dayProviders && { dayProviders: sumWeeks(dayProviders, ({ provider }) => provider) }),
    ...(dayModels && { dayModels: sumWeeks(dayModels, ({ model }) => model) }),
  }
}

function sumWeeks<Row extends { day: string; totals: CostTotals }>(
  rows: readonly Row[],
  nameOf: (row: Row) => string,
): Row[] {
  const inWeeks = rows.map((row) => ({ ...row, day: mondayOf(row.day) }))
  return mergeByKey(
    [inWeeks],
    (row) => `${row.day} ${nameOf(row)}`,
    (sum, { totals }) => ({ ...sum, totals: addCostTotals(sum.totals, totals) }),
  )
}

/** Returns the Monday of a day's week. Day 0, 1 January 1970, was a Thursday. */
function mondayOf(day: string): string {
  const number = dayNumber(day)
  return dayOfNumber(number - ((number + 3) % 7))
}
