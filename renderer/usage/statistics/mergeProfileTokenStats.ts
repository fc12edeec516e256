/*
 * Combines the token records of several devices into one. The lifetime total is summed first, as
 * the shares of providers, accounts and models are based on it. Heatmaps and costs are merged
 * separately, and the day with the most tokens is then sought in both. That search is skipped if
 * some device's daily counts don't explain its lifetime total.
 */
import type {
  ProfileDevice,
  ProfileTokenStats,
  RecentTokenUsage,
  StatsHeatmap,
} from '../../contracts/records/usage/profile.ts'
import { mergeCostStats } from './mergeCosts.ts'
import { mergeHeatmaps } from './mergeHeatmaps.ts'
import { mapRecentPeriods, mergeTokenPeriods } from './mergePeriods.ts'
import { mergeProviderTokenShares, mergeShareEntries } from './rankings.ts'
import type { TokenStats } from './records.ts'
import { sumBy } from './sums.ts'

/**
 * Merges the tokens of several devices. The result contains the first record's time zone, and also its device
 * if `device` isn't given.
 */
export function mergeProfileTokenStats(
  records: readonly [ProfileTokenStats, ...ProfileTokenStats[]],
  device: ProfileDevice = records[0].device,
): TokenStats {
  const [first, ...others] = records
  if (others.length === 0) return { ...first, scope: 'all', device }

  const lists = <Key extends keyof ProfileTokenStats>(key: Key) => records.map((record) => record[key])
  const lifetimeTokens = sumBy(records, (record) => record.lifetimeTokens)
  const tokenHeatmap = mergeHeatmaps([first.tokenHeatmap, ...others.map((other) => other.tokenHeatmap)])
  // Devices without costs are dropped here, and the merge runs only if some remain, because it
  // can't handle an empty list.
  const knownCosts = records.flatMap((record) => record.costs ?? [])
  const costs = knownCosts.length > 0 ? mergeCostStats(knownCosts) : undefined
  // Checked per device and before merging, so that a shortfall on one device can't be hidden by
  // the sums of the others.
  const incompletePeak = records.some((record) => dailyTokens(record) !== record.lifetimeTokens)
  return {
    scope: 'all',
    device,
    generatedAt: Math.max(...lists('generatedAt')),
    timezoneOffsetMinutes: first.timezoneOffsetMinutes,
    windowDays: Math.max(...lists('windowDays')),
    available: lifetimeTokens > 0,
    lifetimeTokens,
    ...(incompletePeak ? { peakDayTokens: 0 } : findPeak(tokenHeatmap, costs)),
    incompletePeak,
    providers: mergeProviderTokenShares(lists('providers'), lifetimeTokens),
    accounts: mergeProviderTokenShares(lists('accounts'), lifetimeTokens),
    models: mergeShareEntries(lists('models'), lifetimeTokens),
    tokenHeatmap,
    unavailableProviders: [...new Set(lists('unavailableProviders').flat())].sort(),
    costs,
    recent: mergeRecent(records),
  }
}

/**
 * Devices without recent usage are skipped, so the periods cover only those that reported it. The
 * result is undefined if none did.
 */
function mergeRecent(records: readonly ProfileTokenStats[]): RecentTokenUsage | undefined {
  const known = records.flatMap(({ recent }) => recent ?? [])
  if (known.length === 0) return undefined
  return mapRecentPeriods((name) => mergeTokenPeriods(known.map((recent) => recent[name])))
}

/**
 * Costs take precedence over the heatmap whenever they are present, even if their list of days is
 * empty, which gives 0.
 */
const dailyTokens = ({ costs, tokenHeatmap }: ProfileTokenStats): number =>
  costs ? sumBy(costs.days, ({ totals }) => totals.tokens) : sumBy(tokenHeatmap.cells, ({ count }) => count)

function findPeak(
  { cells }: StatsHeatmap,
  costs: ProfileTokenStats['costs'],
): Pick<ProfileTokenStats, 'peakDay' | 'peakDayTokens'> {
  const days = [...cells, ...(costs?.days ?? []).map(({ day, totals }) => ({ day, count: totals.tokens }))]
  // Starts without a day and with 0 tokens, so if no day has usage, the result has a peak of 0 and
  // no `peakDay` field.
  let peak: { day?: string; count: number } = { count: 0 }
  // Only a strictly higher count replaces the peak. On a tie the earlier entry stays, and heatmap
  // cells come before the days from the costs.
  for (const day of days) if (day.count > peak.count) peak = day
  return { peakDayTokens: peak.count, ...(peak.day && { peakDay: peak.day }) }
}
