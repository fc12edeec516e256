/*
 * Yields cards about yesterday and today. Most of yesterday's cards sit behind a common minimum of
 * prompts, while the token card and today's card are checked separately. Token counts pass through
 * `notable`, whose undefined result vanishes when it is spread into a card.
 */
import type { RecentActivity, RecentTokenUsage } from '../../../contracts/records/usage/profile.ts'
import { INSIGHT_THRESHOLDS as LEAST, modelDisplayLabel, toMinutes } from './insightRules.ts'
import type { UsageInsight } from './usageInsight.ts'

export function* dayInsights(
  { today, yesterday, last30d: month }: RecentActivity,
  tokens: RecentTokenUsage | undefined,
): Iterable<UsageInsight> {
  const { prompts } = yesterday
  const tokensYesterday = notable(tokens?.yesterday.tokens)
  if (prompts >= LEAST.yesterdayMinPrompts) {
    const provider = yesterday.providers[0]
    yield {
      id: 'insight:yesterday-summary',
      category: 'yesterday',
      subject: 'yesterday',
      priority: 90,
      prompts,
      ...(provider && { topProvider: provider.label, topProviderPercent: Math.round(provider.percent) }),
      ...tokensYesterday,
    }
    // The usual day is an average over active days, not over 30. With 25 prompts on 5 days it is
    // 5, so 8 prompts reach 1.4 times that and give a multiplier of 1.6. The lower bound of 1
    // avoids a division by zero.
    const usual = month.prompts / Math.max(1, month.activeDays)
    if (month.activeDays >= 4 && prompts >= 8 && prompts >= 1.4 * usual) {
      yield {
        id: 'insight:yesterday-spike',
        category: 'yesterday',
        subject: 'yesterday-pace',
        priority: 86,
        prompts,
        multiplier: Math.round((prompts / usual) * 10) / 10,
      }
    }
    const model = yesterday.models[0]
    if (prompts >= 5 && model && model.percent >= 45) {
      yield {
        id: 'insight:yesterday-model',
        category: 'yesterday',
        subject: `model:${model.key}`,
        priority: 76,
        model: modelDisplayLabel(model, yesterday.models),
        percent: Math.round(model.percent),
      }
    }
    const minutes = toMinutes(yesterday.longestTaskMs)
    if (minutes >= LEAST.longestTaskMinutes) {
      yield {
        id: 'insight:yesterday-longest-task',
        category: 'yesterday',
        subject: 'yesterday-duration',
        priority: 66,
        minutes,
      }
    }
  }
  // Stands outside the block above, so that heavy token use is reported even after a day with very
  // few prompts.
  if (tokens && tokensYesterday) {
    yield {
      id: 'insight:yesterday-tokens',
      category: 'yesterday',
      subject: 'yesterday-tokens',
      priority: 74,
      ...tokensYesterday,
      estimatedUsd: tokens.yesterday.estimatedUsd,
    }
  }
  if (today.prompts >= LEAST.todayMinPrompts) {
    const provider = today.providers[0]
    yield {
      id: 'insight:today-momentum',
      category: 'today',
      subject: 'today',
      priority: 80,
      prompts: today.prompts,
      ...(provider && { topProvider: provider.label }),
      ...notable(tokens?.today.tokens),
    }
  }
}

/**
 * Missing token figures count as 0 and thus fall below the minimum.
 */
const notable = (tokens = 0) => (tokens >= LEAST.tokensMinNotable ? { tokens } : undefined)
