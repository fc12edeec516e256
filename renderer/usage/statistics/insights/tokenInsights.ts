/*
 * Yields cards on the week's tokens: the change from the week before, the estimated cost and the
 * share of input read from the cache. The three checks are independent of each other.
 */
import type { RecentTokenUsage } from '../../../contracts/records/usage/profile.ts'
import { INSIGHT_THRESHOLDS as LEAST, isNews, trendOf } from './insightRules.ts'
import type { UsageInsight } from './usageInsight.ts'

export function* tokenInsights({ last7d: week, prev7d: before }: RecentTokenUsage): Iterable<UsageInsight> {
  const { tokens, estimatedUsd, cacheReadTokens } = week
  // With no minimum difference, the baseline of 10,000 tokens alone keeps small amounts from
  // giving large percentages.
  const least = { baseline: LEAST.tokensMinNotable, difference: 0, percent: LEAST.deltaMinPercent }
  if (isNews(tokens, before.tokens, least)) {
    yield {
      id: 'insight:tokens-trend',
      category: 'tokens',
      subject: 'tokens-trend',
      priority: 85,
      ...trendOf(tokens, before.tokens),
      tokens,
    }
  }
  if (estimatedUsd >= LEAST.costMinUsd) {
    const spent = { estimatedUsd, tokens }
    yield { id: 'insight:weekly-cost', category: 'tokens', subject: 'weekly-cost', priority: 68, ...spent }
  }
  const input = week.inputTokens + cacheReadTokens + week.cacheWriteTokens
  // Without input this is NaN, but the minimum input tested next prevents a card. Reading 3,000 of
  // 10,000 tokens gives 30%, just enough.
  const percent = Math.round((cacheReadTokens / input) * 100)
  if (input >= LEAST.cacheMinInput && cacheReadTokens > 0 && percent >= LEAST.cacheMinPercent) {
    const read = { percent, cacheReadTokens }
    yield { id: 'insight:cache-efficiency', category: 'tokens', subject: 'cache', priority: 69, ...read }
  }
}
