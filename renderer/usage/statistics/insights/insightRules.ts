import { MODEL_KEY_SEPARATOR } from '../../../contracts/records/usage/activityDays.ts'
import type { ActivityPeriodStats, ShareEntry } from '../../../contracts/records/usage/profile.ts'
import type { Trend } from './usageInsight.ts'

export const INSIGHT_THRESHOLDS = {
  streakDays: 2,
  weekPrompts: 5,
  topModelPercent: 25,
  topModelMinPrompts: 20,
  activeHourMinPrompts: 10,
  longestTaskMinutes: 10,
  switchMinPrompts: 8,
  switchMinShare: 30,
  deltaMinBaseline: 5,
  deltaMinDiff: 3,
  deltaMinPercent: 15,
  yesterdayMinPrompts: 3,
  todayMinPrompts: 3,
  tokensMinNotable: 10_000,
  costMinUsd: 0.5,
  cacheMinInput: 10_000,
  cacheMinPercent: 30,
} as const

/** The minimum previous value, difference and change in percent that make a change worth showing. */
export type News = { baseline: number; difference: number; percent: number }

/** Returns the change in percent, or undefined if the previous value is 0. */
export function percentChange(current: number, previous: number): number | undefined {
  return previous > 0 ? ((current - previous) / previous) * 100 : undefined
}

export function isNews(current: number, previous: number, least: News): boolean {
  const change = percentChange(current, previous)
  return (
    change !== undefined &&
    previous >= least.baseline &&
    Math.abs(current - previous) >= least.difference &&
    Math.abs(change) >= least.percent
  )
}

export function trendOf(current: number, previous: number): Trend {
  const change = percentChange(current, previous) ?? 0
  return { direction: change >= 0 ? 'up' : 'down', percent: Math.min(999, Math.round(Math.abs(change))) }
}

export const toMinutes = (ms: number): number => Math.round(ms / 60_000)

/** Returns a model's key without its provider, so that the same model from several providers matches. */
export function modelBaseKey({ key, label }: ShareEntry): string {
  const place = key.indexOf(MODEL_KEY_SEPARATOR)
  return place < 0 ? label : key.slice(place + 1)
}

/** Returns the model's plain name, or its full label if several providers in `pool` offer the model. */
export function modelDisplayLabel(model: ShareEntry, pool: readonly ShareEntry[]): string {
  const name = modelBaseKey(model)
  const keys = new Set(pool.filter((other) => modelBaseKey(other) === name).map(({ key }) => key))
  return name === '' || keys.size > 1 ? model.label : name
}

type Count = { label: string; current: number; previous: number; key: string }

/** Returns the count of each entry in both periods. Entries that are new in the later period come last. */
export function compareCounts(earlier: readonly ShareEntry[], later: readonly ShareEntry[]): Count[] {
  const keys = new Set([...earlier, ...later].map(({ key }) => key))
  return [...keys].map((key) => {
    const [before, now] = [earlier, later].map((list) => list.find((entry) => entry.key === key))
    return { key, label: (now ?? before)!.label, previous: before?.count ?? 0, current: now?.count ?? 0 }
  })
}

export const averageTurnMs = ({ totalTurnMs, prompts }: ActivityPeriodStats): number =>
  prompts > 0 ? totalTurnMs / prompts : 0
