import { percentOf } from '../../contracts/records/usage/activityDays.ts'
import type {
  AiActionEntry,
  HourCount,
  ObservedAmount,
  ProviderTokenShare,
  ShareEntry,
  ToolRunEntry,
} from '../../contracts/records/usage/profile.ts'

/* Merges the rankings of several devices. Entries with the same count keep their order. */

type Lists<T> = readonly (readonly T[])[]

/** Combines entries with the same key, at the position of the first one. */
export function mergeByKey<T>(
  lists: Lists<T>,
  keyOf: (entry: T) => string,
  join: (sum: T, next: T) => T,
): T[] {
  const merged = new Map<string, T>()
  for (const entry of lists.flat()) {
    const key = keyOf(entry)
    const known = merged.get(key)
    merged.set(key, known ? join(known, entry) : entry)
  }
  return [...merged.values()]
}

export function mergeShareEntries(lists: Lists<ShareEntry>, total: number): ShareEntry[] {
  return mergeByKey(
    lists,
    ({ key }) => key,
    (sum, { count }) => ({ ...sum, count: sum.count + count }),
  )
    .map((entry) => ({ ...entry, percent: percentOf(entry.count, total) }))
    .sort((a, b) => b.count - a.count)
}

const SHOWN_TOOLS = 8

export function mergeToolRuns(lists: Lists<ToolRunEntry>): ToolRunEntry[] {
  return mergeByKey(
    lists,
    ({ kind, name }) => `${kind}:${name}`,
    (sum, { runCount }) => ({ ...sum, runCount: sum.runCount + runCount }),
  )
    .sort((a, b) => b.runCount - a.runCount)
    .slice(0, SHOWN_TOOLS)
}

const ACTION_TYPES = ['commit', 'pr', 'conflict'] as const

/**
 * Merges the counts of git actions. Leaves out the top agent, which can't be determined from merged counts.
 */
export function mergeAiActions(lists: Lists<AiActionEntry>): AiActionEntry[] {
  const merged = mergeByKey(
    lists,
    ({ type }) => type,
    ({ type, label, count }, next) => ({ type, label, count: count + next.count }),
  )
  return ACTION_TYPES.flatMap((type) => merged.filter((action) => action.type === type))
}

export function mergeHourCounts(lists: Lists<HourCount>): HourCount[] {
  const counted = lists.map((list) => list.filter(({ count }) => count > 0))
  return mergeByKey(
    counted,
    ({ hour }) => String(hour),
    ({ hour, count }, next) => ({ hour, count: count + next.count }),
  ).sort((a, b) => a.hour - b.hour)
}

export function mergeProviderTokenShares(
  lists: Lists<ProviderTokenShare>,
  total: number,
): ProviderTokenShare[] {
  return mergeByKey(
    lists,
    ({ provider }) => provider,
    (sum, { tokens, estimatedCostUsd: cost }) => ({
      ...sum,
      tokens: sum.tokens + tokens,
      ...(cost !== undefined && { estimatedCostUsd: (sum.estimatedCostUsd ?? 0) + cost }),
    }),
  )
    .map((entry) => ({ ...entry, percent: percentOf(entry.tokens, total) }))
    .sort((a, b) => b.tokens - a.tokens)
}

/** Adds up what several devices report as billed, separately for each currency. */
export function mergeObserved(lists: Lists<ObservedAmount>): ObservedAmount[] {
  return mergeByKey(
    lists,
    ({ currency }) => currency,
    ({ currency, amount }, next) => ({ currency, amount: amount + next.amount }),
  )
}
