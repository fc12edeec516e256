/*
 * Yields cards about changes between adjacent periods: a new leading provider or model, a newly
 * used model, and rises or falls in use and in total prompts. `findSwitch` compares the leaders of
 * two weeks, while `changes` compares the counts of single entries and ranks them. Both rely on
 * thresholds to ignore noise, and `isNews` also drops entries with no earlier count, which is why
 * new models have a check of their own.
 */
import type {
  ActivityPeriodStats,
  RecentActivity,
  ShareEntry,
} from '../../../contracts/records/usage/profile.ts'
import {
  compareCounts,
  INSIGHT_THRESHOLDS as LEAST,
  isNews,
  modelBaseKey,
  modelDisplayLabel,
  type News,
  percentChange,
  trendOf,
} from './insightRules.ts'
import type { UsageInsight } from './usageInsight.ts'

/** Insights about changes in the user's providers, models and amount of work. */
export function* trendInsights(recent: RecentActivity): Iterable<UsageInsight> {
  const { last7d: week, prev7d: weekBefore, last30d: month, prev30d: monthBefore } = recent
  // Names are resolved against both weeks, so a model that changed its provider in between is
  // shown with its full label, not with a name that fits both.
  const models = [...week.models, ...weekBefore.models]
  const nameOf = (model: ShareEntry) => modelDisplayLabel(model, models)

  const provider = findSwitch(week, weekBefore, 'providers', ({ key }) => key)
  if (provider) {
    yield {
      id: 'insight:provider-switch',
      category: 'switch',
      subject: `provider:${provider.to.key}`,
      priority: 98,
      fromLabel: provider.from.label,
      toLabel: provider.to.label,
      toPercent: Math.round(provider.to.percent),
    }
  }
  // Models are compared without their provider, so that using the same model through another
  // provider isn't a switch.
  const model = findSwitch(week, weekBefore, 'models', modelBaseKey)
  if (model) {
    yield {
      id: 'insight:model-switch',
      category: 'switch',
      subject: `model:${model.to.key}`,
      priority: 96,
      fromLabel: nameOf(model.from),
      toLabel: nameOf(model.to),
      toPercent: Math.round(model.to.percent),
    }
  }

  // New means that the model was absent last week under all providers, not just under this one.
  const known = new Set(weekBefore.models.map(modelBaseKey))
  const newModel = week.models.find((each) => each.count >= 5 && !known.has(modelBaseKey(each)))
  // The leading model is left out here, as its arrival is a matter for the switch card above.
  if (newModel && newModel.key !== week.models[0]?.key) {
    yield {
      id: `insight:new-model:${newModel.key}`,
      category: 'switch',
      subject: `model:${newModel.key}`,
      priority: 82,
      model: nameOf(newModel),
      prompts: newModel.count,
    }
  }

  yield* providerDeltas(recent)

  // Takes the largest change alone, with a stricter limit of 20% than the one for providers.
  const [delta] = changes(weekBefore.models, week.models, { ...WEEKLY, percent: 20 })
  if (delta) {
    const { key, current, previous } = delta
    // A model that fell to 0 may be missing from the current week, so the earlier one is searched
    // as well. The key comes from one of these two lists, hence the assertion.
    const entry =
      week.models.find((each) => each.key === key) ?? weekBefore.models.find((each) => each.key === key)!
    yield {
      id: `insight:model-delta:${key}`,
      category: 'trend',
      subject: `model:${key}`,
      priority: 84,
      model: nameOf(entry),
      ...trendOf(current, previous),
      current,
      previous,
    }
  }

  const [prompts, before] = [week.prompts, weekBefore.prompts]
  // A larger amount of work calls for higher minimums: from 6 to 10 prompts is reported, from 6 to
  // 9 isn't, although it is 50% more.
  if (isNews(prompts, before, { baseline: 6, difference: 4, percent: LEAST.deltaMinPercent })) {
    yield {
      id: 'insight:week-velocity',
      category: 'trend',
      subject: 'week-velocity',
      priority: 88,
      ...trendOf(prompts, before),
      current: prompts,
      previous: before,
    }
  }
  const [monthly, monthlyBefore] = [month.prompts, monthBefore.prompts]
  if (isNews(monthly, monthlyBefore, { baseline: 15, difference: 8, percent: LEAST.deltaMinPercent })) {
    yield {
      id: 'insight:month-velocity',
      category: 'trend',
      subject: 'month-velocity',
      priority: 72,
      ...trendOf(monthly, monthlyBefore),
      current: monthly,
      previous: monthlyBefore,
    }
  }
}

/**
 * Compares the first entries of both lists, which must therefore be sorted by use. `identify`
 * decides when two entries count as the same.
 */
function findSwitch(
  now: ActivityPeriodStats,
  before: ActivityPeriodStats,
  list: 'providers' | 'models',
  identify: (entry: ShareEntry) => string,
): { from: ShareEntry; to: ShareEntry } | undefined {
  const [from, to] = [before[list][0], now[list][0]]
  if (!from || !to || Math.min(now.prompts, before.prompts) < LEAST.switchMinPrompts) return undefined
  // Both leaders need a share of at least 30%, so that a change among many small shares doesn't
  // look like a switch.
  const isClear = Math.min(from.percent, to.percent) >= LEAST.switchMinShare
  return isClear && identify(from) !== identify(to) ? { from, to } : undefined
}

const WEEKLY: News = {
  baseline: LEAST.deltaMinBaseline,
  difference: LEAST.deltaMinDiff,
  percent: LEAST.deltaMinPercent,
}
/**
 * The monthly minimums are higher, since counts add up over a longer time.
 */
const MONTHLY: News = { baseline: 10, difference: 5, percent: LEAST.deltaMinPercent }
const SHOWN_PROVIDERS = 3

/** Compares how much each provider was used in the last two weeks, or months if the weeks don't differ. */
function* providerDeltas({ last7d, prev7d, last30d, prev30d }: RecentActivity): Iterable<UsageInsight> {
  const weekly = changes(prev7d.providers, last7d.providers, WEEKLY)
  const period = weekly.length > 0 ? '7d' : '30d'
  // The months are consulted only if no provider changed enough during the weeks, so the cards
  // never mix the two periods.
  const shown = weekly.length > 0 ? weekly : changes(prev30d.providers, last30d.providers, MONTHLY)
  for (const { key, label, current, previous } of shown.slice(0, SHOWN_PROVIDERS)) {
    yield {
      id: `insight:provider-delta:${key}`,
      category: 'trend',
      subject: `provider:${key}`,
      priority: 92,
      provider: label,
      ...trendOf(current, previous),
      current,
      previous,
      period,
    }
  }
}

/** Returns the significant changes, with the largest one first. */
function changes(before: readonly ShareEntry[], now: readonly ShareEntry[], least: News) {
  // Ranks by relative change, regardless of direction: from 5 to 1 is 80% and comes after 5 to 10
  // with 100%, although the first is a decline.
  const size = ({ current, previous }: { current: number; previous: number }) =>
    Math.abs(percentChange(current, previous) ?? 0)
  return compareCounts(before, now)
    .filter(({ current, previous }) => isNews(current, previous, least))
    .sort((a, b) => size(b) - size(a))
}
