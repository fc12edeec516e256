import type { CostTotals, TokenCategories } from '../../../contracts/records/usage/profile.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { sum } from '../../statistics/sums.ts'

export type BreakdownSegment = { id: SegmentId; label: string; value: number; color: string }
type SegmentId = keyof TokenCategories | 'other'

/** The categories of tokens in display order: first what agents read, then what they write. */
export const CATEGORIES = ['input', 'cacheRead', 'cacheWrite', 'output'] as const

const mixed = (percent: number) => `color-mix(in oklab, var(--foreground) ${percent}%, var(--background))`
const CATEGORY_COLORS = {
  input: mixed(60),
  cacheRead: mixed(30),
  cacheWrite: mixed(74),
  output: mixed(96),
  other: mixed(44),
}
const LABELS = {
  input: msg('Input'),
  cacheRead: msg('Cache read'),
  cacheWrite: msg('Cache write'),
  output: msg('Output'),
  other: msg('Other', 'costs of no known kind'),
}

export const categoryLabel = (id: SegmentId): string => t(LABELS[id])

const segment = (id: SegmentId, value: number): BreakdownSegment => ({
  id,
  label: categoryLabel(id),
  value,
  color: CATEGORY_COLORS[id],
})

/** A remaining cost below this counts as 0, because it comes from rounding. */
const LEAST_REST = 0.005

/**
 * Splits a cost by category of tokens. Prices per category are in dollars, so a bill in another currency is
 * split in the same proportions.
 */
export function buildCostSegments(
  { categoryCostUsd: costs }: CostTotals,
  amount: number | undefined,
  isEstimate: boolean,
): BreakdownSegment[] {
  if (amount === undefined || amount <= 0) return []
  const known = costs ? sum(CATEGORIES.map((id) => costs[id])) : 0
  if (!costs || known <= 0) return [segment('other', amount)]
  const scale = isEstimate ? 1 : amount / known
  const rest = amount - known * scale
  return [
    ...CATEGORIES.map((id) => segment(id, costs[id] * scale)),
    segment('other', rest < LEAST_REST ? 0 : rest),
  ]
}

export function buildTokenSegments({ categorizedTokens, categories }: CostTotals): BreakdownSegment[] {
  return categorizedTokens > 0 ? CATEGORIES.map((id) => segment(id, categories[id])) : []
}

/** Returns the share of the agents' input that came from the cache. */
export function cacheHitRate({ categorizedTokens, categories }: CostTotals): number | undefined {
  const read = categories.input + categories.cacheRead + categories.cacheWrite
  return categorizedTokens > 0 && read > 0 ? categories.cacheRead / read : undefined
}

export function costPerMillionTokens(amount: number | undefined, coveredTokens: number): number | undefined {
  return amount === undefined || coveredTokens <= 0 ? undefined : (amount / coveredTokens) * 1_000_000
}
