import { dayNumber, dayOfNumber } from '../../../contracts/records/usage/activityDays.ts'
import type { CostTotals } from '../../../contracts/records/usage/profile.ts'
import type { DailyCosts } from './groupIntoWeeks.ts'

const NOTHING: CostTotals = {
  tokens: 0,
  unpricedTokens: 0,
  categorizedTokens: 0,
  observedTokens: 0,
  estimatedTokens: 0,
  observedSamples: 0,
  estimatedSamples: 0,
  observed: [],
  estimatedUsd: 0,
  categories: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
}

/**
 * Adds the days without usage, which hosts leave out. Otherwise a chart would show two active days side by
 * side although weeks lie between them.
 */
export function withQuietDays(costs: DailyCosts, step: 1 | 7): DailyCosts {
  const { days } = costs
  const known = new Map(days.map((each) => [dayNumber(each.day), each]))
  const [first, last] = [days[0], days.at(-1)].map((each) => dayNumber(each?.day ?? ''))
  const count = days.length === 0 ? 0 : Math.floor((last! - first!) / step) + 1
  return {
    ...costs,
    days: Array.from({ length: count }, (_, index) => {
      const number = first! + index * step
      return known.get(number) ?? { day: dayOfNumber(number), totals: NOTHING }
    }),
  }
}
