/*
 * Builds complete statistics records for tests from the few values a test cares about. Each
 * builder starts from neutral defaults and spreads the caller's values last, so they win over the
 * defaults. The core and token builders create their empty heatmaps with the same helper that
 * tests can call with real counts. Derived figures are computed from the arguments alone, so
 * overriding one member doesn't adjust the others.
 */
import { dayNumber, dayOfNumber, heatIntensity } from '../../contracts/records/usage/activityDays.ts'
import type {
  ActivityPeriodStats,
  CostTotals,
  ProfileCoreStats,
  ProfileTokenStats,
  ShareEntry,
  StatsHeatmap,
  TokenPeriodStats,
} from '../../contracts/records/usage/profile.ts'

/* Statistics as hosts return them. They are empty except for what a test sets. */

export const share = (key: string, count: number, percent = 0): ShareEntry => ({
  key,
  label: key,
  count,
  percent,
})

/**
 * Turns a list of counts into cells for consecutive days. For example, '2025-01-01' with [2, 0, 4]
 * gives cells for January 1, 2 and 3 and a maximum of 4. Pass `windowDays` when the window should
 * differ from the number of cells.
 */
export function heatmap(
  firstDay: string,
  counts: readonly number[],
  windowDays = counts.length,
): StatsHeatmap {
  // The leading 0 matters for an empty list, where the maximum would otherwise be -Infinity.
  const max = Math.max(0, ...counts)
  const first = dayNumber(firstDay)
  const cells = counts.map((count, index) => ({
    day: dayOfNumber(first + index),
    count,
    intensity: heatIntensity(count, max),
  }))
  return { metric: 'prompts', windowDays, cells, max }
}

/**
 * Lists such as `providers` are replaced as a whole, not merged. The period stays at 7 days even
 * inside the 30-day entries of `recent`, unless the test sets it.
 */
export const period = (stats: Partial<ActivityPeriodStats> = {}): ActivityPeriodStats => ({
  days: 7,
  activeDays: 0,
  threads: 0,
  prompts: 0,
  messages: 0,
  goals: 0,
  longestTaskMs: 0,
  totalTurnMs: 0,
  fastTurns: 0,
  effortTurns: 0,
  skillsUsed: 0,
  workflowRuns: 0,
  subagentRuns: 0,
  mcpToolCalls: 0,
  weekdayPrompts: 0,
  weekendPrompts: 0,
  providers: [],
  models: [],
  modes: [],
  efforts: [],
  hours: [],
  skills: [],
  mcps: [],
  aiActions: [],
  ...stats,
})

type Recent = NonNullable<ProfileCoreStats['recent']>

export const recent = (periods: Partial<Recent> = {}): Recent => ({
  today: period(),
  yesterday: period(),
  last7d: period(),
  prev7d: period(),
  last30d: period(),
  prev30d: period(),
  ...periods,
})

/**
 * Lets a test give just some members of `totals` and `insights`, which are nested records.
 */
type CoreParts = Partial<Omit<ProfileCoreStats, 'totals' | 'insights'>> & {
  totals?: Partial<ProfileCoreStats['totals']>
  insights?: Partial<ProfileCoreStats['insights']>
}

/**
 * Takes `totals` and `insights` out of the parts so that each is merged into its own defaults. If
 * they stayed in `parts`, the final spread would replace the whole nested record and drop its
 * zeros.
 */
export const coreStats = (id = 'mine', { totals, insights, ...parts }: CoreParts = {}): ProfileCoreStats => ({
  scope: 'device',
  device: { id, label: id, platform: 'linux' },
  generatedAt: 0,
  timezoneOffsetMinutes: 0,
  identity: { name: id, handle: id, avatarColor: 'gray' },
  totals: {
    totalThreads: 0,
    totalPrompts: 0,
    messagesSent: 0,
    goalsSet: 0,
    longestTaskMs: 0,
    currentStreakDays: 0,
    longestStreakDays: 0,
    activeDays: 0,
    ...totals,
  },
  promptHeatmap: heatmap('2025-01-01', []),
  insights: {
    fastModePercent: 0,
    skillsExplored: 0,
    totalSkillsUsed: 0,
    workflowRuns: 0,
    subagentRuns: 0,
    mcpToolCalls: 0,
    ...insights,
  },
  providers: [],
  accounts: [],
  models: [],
  modes: [],
  skills: [],
  mcps: [],
  aiActions: [],
  availableAccounts: [],
  ...parts,
})

export const tokenPeriod = (stats: Partial<TokenPeriodStats> = {}): TokenPeriodStats => ({
  tokens: 0,
  estimatedUsd: 0,
  observed: [],
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  providers: [],
  models: [],
  ...stats,
})

type RecentTokens = NonNullable<ProfileTokenStats['recent']>

export const recentTokens = (periods: Partial<RecentTokens> = {}): RecentTokens => ({
  today: tokenPeriod(),
  yesterday: tokenPeriod(),
  last7d: tokenPeriod(),
  prev7d: tokenPeriod(),
  last30d: tokenPeriod(),
  prev30d: tokenPeriod(),
  ...periods,
})

/**
 * Treats all tokens as input with an estimated price of 1 dollar per 1000, so 5000 tokens give 5
 * dollars.
 */
export const costTotals = (tokens: number, totals: Partial<CostTotals> = {}): CostTotals => ({
  tokens,
  unpricedTokens: 0,
  categorizedTokens: tokens,
  observedTokens: 0,
  estimatedTokens: tokens,
  observedSamples: 0,
  estimatedSamples: 1,
  observed: [],
  estimatedUsd: tokens / 1000,
  categories: { input: tokens, output: 0, cacheRead: 0, cacheWrite: 0 },
  ...totals,
})

/**
 * The heatmap helper labels its result as prompts, so the metric is overridden here.
 */
export const tokenStats = (id = 'mine', parts: Partial<ProfileTokenStats> = {}): ProfileTokenStats => ({
  available: true,
  scope: 'device',
  device: { id, label: id, platform: 'linux' },
  generatedAt: 0,
  timezoneOffsetMinutes: 0,
  windowDays: 7,
  lifetimeTokens: 0,
  peakDayTokens: 0,
  providers: [],
  accounts: [],
  models: [],
  tokenHeatmap: { ...heatmap('2025-01-01', []), metric: 'tokens' },
  unavailableProviders: [],
  ...parts,
})
