import { dayOfNumber, heatIntensity } from '../../renderer/contracts/records/usage/activityDays.ts'
import type { ProfileStatsRequest, StatsHeatmap } from '../../renderer/contracts/records/usage/profile.ts'
import type { Days } from './activityRows.ts'

const WINDOW_DAYS = { '7d': 7, '30d': 30 } as const

/**
 * If the user wants to see all days, the activity chart covers at least half a year. A shorter one would look
 * empty for a new user.
 */
const LEAST_DAYS = 26 * 7

/**
 * Returns the range of days that the statistics cover, which ends with today. If the user wants to see all
 * days, the range includes the first day that has records, and at least `LEAST_DAYS`.
 */
export function windowDays(
  window: ProfileStatsRequest['window'],
  today: number,
  firstDay: number | undefined,
): Days {
  const all = Math.max(LEAST_DAYS, today + 1 - (firstDay ?? today))
  const days = window && window !== 'all' ? WINDOW_DAYS[window] : all
  return { from: today + 1 - days, to: today + 1 }
}

export const recentDays = (today: number) => ({
  today: { from: today, to: today + 1 },
  yesterday: { from: today - 1, to: today },
  last7d: { from: today - 6, to: today + 1 },
  prev7d: { from: today - 13, to: today - 6 },
  last30d: { from: today - 29, to: today + 1 },
  prev30d: { from: today - 59, to: today - 29 },
})

/** Returns a cell for every day, even for days without activity. */
export function toHeatmap(
  metric: StatsHeatmap['metric'],
  { from, to }: Days,
  countOf: (day: number) => number,
): StatsHeatmap {
  const counts = Array.from({ length: to - from }, (_, index) => countOf(from + index))
  const max = counts.reduce((most, count) => Math.max(most, count), 0)
  const cells = counts.map((count, index) => ({
    day: dayOfNumber(from + index),
    count,
    intensity: heatIntensity(count, max),
  }))
  return { metric, windowDays: counts.length, cells, max }
}
