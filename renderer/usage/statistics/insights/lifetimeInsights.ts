/*
 * Yields cards from the overall statistics: streak, last seven days, favorite model, active hour
 * and longest task. `milestoneInsights` is separate, so that the caller can place the totals after
 * the other cards. Neither needs the recent periods.
 */
import type { ProfileCoreStats } from '../../../contracts/records/usage/profile.ts'
import { sum } from '../sums.ts'
import { INSIGHT_THRESHOLDS as LEAST, toMinutes } from './insightRules.ts'
import type { UsageInsight } from './usageInsight.ts'

export function* lifetimeInsights({
  totals,
  insights,
  promptHeatmap,
}: ProfileCoreStats): Iterable<UsageInsight> {
  const { currentStreakDays: current, longestStreakDays, totalPrompts, longestTaskMs } = totals
  if (current >= LEAST.streakDays) {
    // The current streak may exceed the recorded longest one, and the card must not show a record
    // below it.
    const longest = Math.max(longestStreakDays, current)
    yield { id: 'insight:streak', category: 'milestone', subject: 'streak', priority: 87, current, longest }
  }

  // Takes the last seven cells as the week, so they must be in order of time. Another metric
  // leaves the list empty; the sum is then 0, and the lookup of the busiest day isn't reached. On
  // a tie the earlier day wins.
  const week = promptHeatmap.metric === 'prompts' ? promptHeatmap.cells.slice(-7) : []
  const daily = week.map(({ count }) => count)
  const prompts = sum(daily)
  if (prompts >= LEAST.weekPrompts) {
    yield {
      id: 'insight:week-prompts',
      category: 'trend',
      subject: 'week-prompts',
      priority: 77,
      prompts,
      daily,
      busiestDay: week[daily.indexOf(Math.max(...daily))]!.day,
    }
  }

  const { topModel, mostActiveHour } = insights
  if (topModel && totalPrompts >= LEAST.topModelMinPrompts && topModel.percent >= LEAST.topModelPercent) {
    yield {
      id: 'insight:top-model',
      category: 'milestone',
      subject: 'top-model',
      priority: 58,
      label: topModel.label,
      percent: Math.round(topModel.percent),
    }
  }
  // Tests the object rather than its hour, so midnight, hour 0, isn't lost.
  if (mostActiveHour && totalPrompts >= LEAST.activeHourMinPrompts) {
    const { hour } = mostActiveHour
    yield { id: 'insight:active-hour', category: 'behavior', subject: 'time', priority: 56, hour }
  }
  // Minutes are rounded before the test, so 9.5 minutes already count as 10.
  const minutes = toMinutes(longestTaskMs)
  if (minutes >= LEAST.longestTaskMinutes) {
    yield {
      id: 'insight:longest-task',
      category: 'milestone',
      subject: 'longest-task',
      priority: 54,
      minutes,
    }
  }
}

export function* milestoneInsights({
  totals: { totalPrompts, totalThreads },
}: ProfileCoreStats): Iterable<UsageInsight> {
  // Both totals must reach their minimum.
  if (totalPrompts < 100 || totalThreads < 10) return
  yield {
    id: 'insight:total-milestone',
    category: 'milestone',
    subject: 'total-prompts',
    priority: 45,
    totalPrompts,
    totalThreads,
  }
}
