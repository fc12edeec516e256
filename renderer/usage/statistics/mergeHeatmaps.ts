/*
 * Adds up the daily counts of several heatmaps and scales the intensities again.
 */
import { heatIntensity } from '../../contracts/records/usage/activityDays.ts'
import type { StatsHeatmap } from '../../contracts/records/usage/profile.ts'

export function mergeHeatmaps(heatmaps: readonly [StatsHeatmap, ...StatsHeatmap[]]): StatsHeatmap {
  const counts = new Map<string, number>()
  for (const { day, count } of heatmaps.flatMap(({ cells }) => cells)) {
    counts.set(day, (counts.get(day) ?? 0) + count)
  }
  // The cells must be in date order, because other merges read the newest days from the end.
  const days = [...counts].sort(([a], [b]) => a.localeCompare(b))
  // Starts at 0, so heatmaps without cells give a maximum of 0.
  const max = days.reduce((most, [, count]) => Math.max(most, count), 0)
  return {
    metric: heatmaps[0].metric,
    windowDays: Math.max(...heatmaps.map(({ windowDays }) => windowDays)),
    cells: days.map(([day, count]) => ({ day, count, intensity: heatIntensity(count, max) })),
    max,
  }
}

export const activeDaysOf = ({ cells }: StatsHeatmap): string[] =>
  cells.filter(({ count }) => count > 0).map(({ day }) => day)
