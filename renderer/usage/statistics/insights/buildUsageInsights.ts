/*
 * Collects the cards of the insight generators into one array by spreading them, which runs each
 * to its end. Sections whose figures are missing contribute nothing.
 */
import type { ProfileCoreStats, ProfileTokenStats } from '../../../contracts/records/usage/profile.ts'
import type { EnvironmentSummary } from '../records.ts'
import { behaviorInsights } from './behaviorInsights.ts'
import { dayInsights } from './dayInsights.ts'
import { environmentInsights } from './environmentInsights.ts'
import { lifetimeInsights, milestoneInsights } from './lifetimeInsights.ts'
import { tokenInsights } from './tokenInsights.ts'
import { trendInsights } from './trendInsights.ts'
import type { UsageInsight } from './usageInsight.ts'

/**
 * `core` is the one part that is required in effect: without it the result is empty, even if
 * tokens or machines are given.
 */
export type InsightInput = {
  core?: ProfileCoreStats | null
  tokens?: ProfileTokenStats | null
  envs?: readonly EnvironmentSummary[]
}

/** Returns every insight that the figures support. Callers sort and select them. */
export function buildUsageInsights({ core, tokens, envs = [] }: InsightInput): UsageInsight[] {
  if (!core) return []
  // Trends, days and behavior depend on `recent`, whereas lifetime figures and milestones need
  // just `core`.
  const { recent } = core
  return [
    ...lifetimeInsights(core),
    ...(recent
      ? [...trendInsights(recent), ...dayInsights(recent, tokens?.recent), ...behaviorInsights(recent)]
      : []),
    ...(tokens?.recent ? tokenInsights(tokens.recent) : []),
    ...environmentInsights(envs),
    ...milestoneInsights(core),
  ]
}
