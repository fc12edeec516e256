/*
 * Runs the whole of `buildUsageInsights` on small sets of statistics and checks the resulting
 * cards, mostly at values just above or below a threshold. Helpers build the input from periods
 * and reduce the output to the kinds under test, so that unrelated cards can't disturb a case.
 * Tests that call the builder directly check the complete list instead, including its order.
 */
import { expect, it } from 'vitest'
import type { ActivityPeriodStats } from '../../../contracts/records/usage/profile.ts'
import {
  coreStats,
  heatmap,
  period,
  recent,
  recentTokens,
  share,
  tokenPeriod,
  tokenStats,
} from '../../testing/stats.ts'
import { buildUsageInsights, type InsightInput } from './buildUsageInsights.ts'

type Periods = NonNullable<Parameters<typeof recent>[0]>

/** Returns the cards of these kinds, without the members that are constant. */
function cards(input: InsightInput, ...kinds: string[]) {
  // The kind is the second part of an id, so `provider-delta` also finds
  // `insight:provider-delta:a`, whose last part varies.
  return buildUsageInsights(input)
    .filter(({ id }) => kinds.includes(id.split(':')[1]!))
    .map(({ category: _category, subject: _subject, ...card }) => card)
}

const withPeriods = (periods: Periods): InsightInput => ({
  core: coreStats('mine', { recent: recent(periods) }),
})
/**
 * Sets just the two weeks that most comparisons need; the earlier one defaults to a period without
 * overrides.
 */
const weeks = (week: Partial<ActivityPeriodStats>, before: Partial<ActivityPeriodStats> = {}) =>
  withPeriods({ last7d: period(week), prev7d: period(before) })
/**
 * Object keys are strings, and integer keys are listed in ascending order, whatever the order in
 * the literal.
 */
const hours = (counts: Record<number, number>) =>
  Object.entries(counts).map(([hour, count]) => ({ hour: Number(hour), count }))

it('shows no insights without statistics', () => {
  // Token figures alone aren't enough, because the builder stops when `core` is missing.
  expect(buildUsageInsights({ tokens: tokenStats() })).toEqual([])
  expect(buildUsageInsights({ core: coreStats() })).toEqual([])
})

it('shows the streak, and the busiest day of the week', () => {
  // The current streak exceeds the longest one on purpose, which must raise the longest to 2. Of
  // the eight cells the first falls outside the week, so the 9 is ignored and the rest add up to
  // 5, exactly the minimum.
  const core = coreStats('mine', {
    totals: { currentStreakDays: 2, longestStreakDays: 1 },
    promptHeatmap: heatmap('2025-01-01', [9, 0, 3, 0, 0, 1, 1, 0]),
  })
  expect(buildUsageInsights({ core })).toMatchObject([
    { id: 'insight:streak', current: 2, longest: 2 },
    { id: 'insight:week-prompts', prompts: 5, daily: [0, 3, 0, 0, 1, 1, 0], busiestDay: '2025-01-03' },
  ])
})

it('reports a switch to another provider only if both weeks have enough prompts', () => {
  // The shares of 40 and 30 percent both reach the minimum of 30. With 7 prompts, the last case
  // lies one below the required 8.
  const before = { prompts: 10, providers: [share('claude', 4, 40)] }
  const now = { prompts: 10, providers: [share('codex', 3, 30)] }
  expect(cards(weeks(now, before), 'provider-switch')).toEqual([
    { id: 'insight:provider-switch', priority: 98, fromLabel: 'claude', toLabel: 'codex', toPercent: 30 },
  ])
  expect(cards(weeks({ ...now, prompts: 7 }, before), 'provider-switch')).toEqual([])
})

it('treats the same model from two providers as one', () => {
  // `large` leads in both weeks under different providers, so it is neither a switch nor new.
  // `small` has the 5 prompts that a new model needs, and it isn't the leader.
  const before = { prompts: 10, models: [share('claude\u001Flarge', 10, 100)] }
  const now = {
    prompts: 10,
    models: [share('copilot\u001Flarge', 6, 60), share('copilot\u001Fsmall', 5, 50)],
  }
  expect(cards(weeks(now, before), 'model-switch', 'new-model')).toEqual([
    { id: 'insight:new-model:copilot\u001Fsmall', priority: 82, model: 'small', prompts: 5 },
  ])
})

it.each([
  ['during the week', { last7d: [8], prev7d: [5] }, [['a', 'up', 60, '7d']]],
  [
    'during the month if the week shows none',
    { last7d: [9], prev7d: [4], last30d: [20], prev30d: [10] },
    [['a', 'up', 100, '30d']],
  ],
  [
    'only the three largest',
    { last7d: [10, 15, 1, 20], prev7d: [5, 5, 5, 5] },
    [
      ['d', 'up', 300, '7d'],
      ['b', 'up', 200, '7d'],
      ['a', 'up', 100, '7d'],
    ],
  ],
])('reports changes in the use of providers: %s', (_name, counts, expected) => {
  // The position in a list selects the provider, so the first count belongs to `a`. In the monthly
  // case the weekly rise from 4 to 9 is dropped because 4 is below the baseline of 5. In the last
  // case `c` falls by 80%, the smallest of the four changes, and is cut off.
  const periods = Object.entries(counts).map(([name, list]) => [
    name,
    period({ providers: list.map((count, index) => share('abcd'[index]!, count)) }),
  ])
  const shown = cards(withPeriods(Object.fromEntries(periods) as Periods), 'provider-delta')
  expect(
    shown.map((card) => 'provider' in card && [card.provider, card.direction, card.percent, card.period]),
  ).toEqual(expected)
})

it.each([
  ['ignores a small change', 6, []],
  ['reports a large change', 8, [60]],
])('in the use of a model, %s', (_name, current, percents) => {
  // From 5 to 6 the change is 20%, but the difference of 1 is below the required 3. From 5 to 8
  // both conditions hold.
  const shown = cards(weeks({ models: [share('x', current)] }, { models: [share('x', 5)] }), 'model-delta')
  expect(shown.map((card) => 'percent' in card && card.percent)).toEqual(percents)
})

it('compares yesterday with an average day', () => {
  const yesterday = period({ prompts: 8 })
  // An average of 5 prompts per active day makes yesterday's 8 a multiplier of 1.6.
  const month = period({ prompts: 25, activeDays: 5 })
  expect(cards(withPeriods({ yesterday, last30d: month }), 'yesterday-summary', 'yesterday-spike')).toEqual([
    { id: 'insight:yesterday-summary', priority: 90, prompts: 8 },
    { id: 'insight:yesterday-spike', priority: 86, prompts: 8, multiplier: 1.6 },
  ])
})

it("reports yesterday's tokens even if there were few prompts", () => {
  // Two prompts are below the minimum for the summary, so the tokens must be reported without it.
  const input = {
    ...withPeriods({ yesterday: period({ prompts: 2 }) }),
    tokens: tokenStats('mine', { recent: recentTokens({ yesterday: tokenPeriod({ tokens: 20_000 }) }) }),
  }
  expect(buildUsageInsights(input).map(({ id }) => id)).toEqual(['insight:yesterday-tokens'])
})

it.each([
  ['mostly at night rather than in the evening', { 23: 35, 19: 50, 12: 15 }, {}, [['chronotype', 79]]],
  ['no shift from 23:00 to 1:00', { 1: 10, 12: 8, 14: 8, 16: 8 }, { 23: 10 }, []],
  ['a shift from 22:00 to 1:00', { 1: 10, 12: 8, 14: 8, 16: 8 }, { 22: 10 }, [['hour-shift', 77]]],
])('finds patterns in the hours of work: %s', (_name, now, before, expected) => {
  // `prompts` is set apart from the hour counts and merely has to pass the minimum of 10 in both
  // weeks. In the first case the earlier week has no hours, so there is no shift; in the others
  // the night holds 10 of 34, or 29%, too little for a chronotype.
  const shown = cards(
    weeks({ prompts: 28, hours: hours(now) }, { prompts: 10, hours: hours(before) }),
    'chronotype',
    'hour-shift',
  )
  expect(shown.map(({ id, priority }) => [id.split(':')[1], priority])).toEqual(expected)
})

it.each([
  ['omits the former share if it has hardly changed', 60, { priority: 65, percent: 70 }],
  ['includes the former share if it has clearly changed', 50, { priority: 78, percent: 70, prevPercent: 50 }],
])('the report on the use of a mode %s', (_name, percentBefore, expected) => {
  // A share of 70 differs from 60 by 10 points and from 50 by 20, on either side of the limit of
  // 15.
  const mode = (percent: number) => ({ threads: 5, modes: [share('plan', 5, percent)] })
  const [card] = cards(weeks(mode(70), mode(percentBefore)), 'mode-behavior')
  expect(card).toEqual({ id: 'insight:mode-behavior', modeLabel: 'plan', ...expected })
})

it('rounds the average duration of a turn before comparing it', () => {
  // The average is 14.6 seconds, which passes the minimum of 15 only after rounding.
  expect(cards(weeks({ prompts: 10, totalTurnMs: 146_000 }), 'turn-pace')).toEqual([
    { id: 'insight:turn-pace', priority: 58, avgSeconds: 15 },
  ])
  // The averages are 30 and 20 seconds, a rise of 50%, which also lifts the priority from 58 to
  // 71.
  const slower = cards(
    weeks({ prompts: 10, totalTurnMs: 300_000 }, { prompts: 10, totalTurnMs: 200_000 }),
    'turn-pace',
  )
  expect(slower).toMatchObject([{ priority: 71, avgSeconds: 30, deltaPercent: 50, direction: 'up' }])
})

it('reports git work for a commit and a pull request, but not for a single commit', () => {
  const commit = { type: 'commit' as const, label: '', count: 1 }
  expect(cards(weeks({ aiActions: [commit] }), 'week-ai-git')).toEqual([])
  expect(cards(weeks({ aiActions: [commit, { ...commit, type: 'pr' }] }), 'week-ai-git')).toMatchObject([
    { commits: 1, prs: 1, conflicts: 0 },
  ])
})

it('compares the activity of machines', () => {
  // Both weeks vary per machine, while its one provider has the full share and so qualifies for a
  // specialization.
  const env = (id: string, now: number, before: number, provider: string) => ({
    id,
    label: id,
    platform: 'linux',
    isCurrent: false,
    core: coreStats(id, {
      recent: recent({
        last7d: period({ prompts: now, providers: [share(provider, now, 100)] }),
        prev7d: period({ prompts: before }),
      }),
    }),
  })
  // `lap` has 20 of 29 prompts, or 69%. It grew by 100% and `desk` by 80%, so the single surge
  // card goes to `lap`.
  const envs = [env('desk', 9, 5, 'claude'), env('lap', 20, 10, 'codex')]
  const shown = buildUsageInsights({ core: coreStats(), envs })
  expect(shown).toMatchObject([
    { id: 'insight:envs-active', count: 2, period: '7d' },
    { id: 'insight:env-top', envLabel: 'lap', percent: 69 },
    { id: 'insight:env-specialization', envA: 'lap', providerA: 'codex', envB: 'desk', providerB: 'claude' },
    { id: 'insight:env-surge:lap', envLabel: 'lap', percent: 100 },
  ])
  // The leader's 98% is just too much for `env-top`. One shared provider rules out a split, and
  // unchanged counts rule out a surge.
  expect(
    buildUsageInsights({ core: coreStats(), envs: [env('desk', 98, 98, 'a'), env('lap', 2, 2, 'a')] }),
  ).toMatchObject([{ id: 'insight:envs-active' }])
})
