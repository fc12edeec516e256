/*
 * Merges the activity and token figures that devices report for fixed recent periods such as today
 * or the last 30 days. Plain counts are summed, and the merged sums then serve as the base for the
 * percentages of the ranked lists. Active days can't be summed, so they start as a maximum and are
 * replaced by a count from the merged heatmap where it reaches back far enough.
 */
import type {
  ActivityPeriodStats,
  ProfileCoreStats,
  RecentActivity,
  StatsHeatmap,
  TokenPeriodStats,
} from '../../contracts/records/usage/profile.ts'
import {
  mergeAiActions,
  mergeHourCounts,
  mergeObserved,
  mergeProviderTokenShares,
  mergeShareEntries,
  mergeToolRuns,
} from './rankings.ts'
import { sumMembers } from './sums.ts'

const RECENT_PERIODS = ['today', 'yesterday', 'last7d', 'prev7d', 'last30d', 'prev30d'] as const
type RecentPeriod = (typeof RECENT_PERIODS)[number]

/**
 * The cast is needed because `Object.fromEntries` loses the key names; it holds because the
 * entries are built from the complete list of periods.
 */
export function mapRecentPeriods<T>(valueOf: (period: RecentPeriod) => T): Record<RecentPeriod, T> {
  const values = RECENT_PERIODS.map((period) => [period, valueOf(period)])
  return Object.fromEntries(values) as Record<RecentPeriod, T>
}

const SUMMED = [
  'threads',
  'prompts',
  'messages',
  'goals',
  'totalTurnMs',
  'fastTurns',
  'effortTurns',
  'skillsUsed',
  'workflowRuns',
  'subagentRuns',
  'mcpToolCalls',
  'weekdayPrompts',
  'weekendPrompts',
] as const

/**
 * Needs at least one period. A single one is returned as the same object, not as a copy, so
 * callers must not modify the result.
 */
export function mergePeriodStats(periods: readonly ActivityPeriodStats[]): ActivityPeriodStats {
  if (periods.length === 1) return periods[0]!
  const sums = sumMembers(periods, SUMMED)
  const all = <Key extends keyof ActivityPeriodStats>(key: Key) => periods.map((period) => period[key])
  // The maximum of the active days is only a lower bound: two devices with 3 days each may have
  // been used on up to 6 different days.
  return {
    days: periods[0]!.days,
    activeDays: Math.max(...all('activeDays')),
    longestTaskMs: Math.max(...all('longestTaskMs')),
    ...sums,
    providers: mergeShareEntries(all('providers'), sums.prompts),
    models: mergeShareEntries(all('models'), sums.prompts),
    modes: mergeShareEntries(all('modes'), sums.threads),
    efforts: mergeShareEntries(all('efforts'), sums.effortTurns),
    hours: mergeHourCounts(all('hours')),
    skills: mergeToolRuns(all('skills')),
    mcps: mergeToolRuns(all('mcps')),
    aiActions: mergeAiActions(all('aiActions')),
  }
}

/** For each period, the number of newest days to skip and the number of days in it. */
const COUNTED_BY_HEATMAP = { last7d: [0, 7], prev7d: [7, 7], last30d: [0, 30], prev30d: [30, 30] } as const

/**
 * Merges the recent activity of several devices. They may have been used on different days, so the active
 * days are counted in the merged heatmap.
 */
export function mergeRecentActivity(
  records: readonly ProfileCoreStats[],
  { cells }: StatsHeatmap,
): RecentActivity | undefined {
  const known = records.flatMap(({ recent }) => recent ?? [])
  if (known.length === 0) return undefined
  const merged: RecentActivity = mapRecentPeriods((name) =>
    mergePeriodStats(known.map((recent) => recent[name])),
  )
  // Cells are counted as days, so this relies on the heatmap having a cell for days without
  // activity too.
  for (const name of ['last7d', 'prev7d', 'last30d', 'prev30d'] as const) {
    const [skipped, days] = COUNTED_BY_HEATMAP[name]
    const end = cells.length - skipped
    // With 20 cells, `prev7d` ends at 13 and covers cells 6 to 12. `prev30d` needs 60 cells, and
    // with fewer the maximum stays.
    if (end < days) continue
    const activeDays = cells.slice(end - days, end).filter(({ count }) => count > 0).length
    // Creates a new object, because the merged period may be the very object of the only device
    // that reported it.
    merged[name] = { ...merged[name], activeDays }
  }
  const hours = records.flatMap(({ recent }) => (recent?.windowHours ? [recent.windowHours] : []))
  // Compared with all records, not just those with recent activity: if one device lacks its hours,
  // the field stays unset instead of showing a partial distribution.
  if (hours.length === records.length) merged.windowHours = mergeHourCounts(hours)
  return merged
}

const SUMMED_TOKENS = [
  'tokens',
  'estimatedUsd',
  'inputTokens',
  'outputTokens',
  'cacheReadTokens',
  'cacheWriteTokens',
] as const

/**
 * Like the activity periods, it needs at least one entry and returns a single one as is, without
 * sorting its lists.
 */
export function mergeTokenPeriods(periods: readonly TokenPeriodStats[]): TokenPeriodStats {
  if (periods.length === 1) return periods[0]!
  const sums = sumMembers(periods, SUMMED_TOKENS)
  return {
    ...sums,
    observed: mergeObserved(periods.map(({ observed }) => observed)).sort((a, b) =>
      a.currency.localeCompare(b.currency),
    ),
    providers: mergeProviderTokenShares(
      periods.map(({ providers }) => providers),
      sums.tokens,
    ),
    models: mergeShareEntries(
      periods.map(({ models }) => models),
      sums.tokens,
    ),
  }
}
