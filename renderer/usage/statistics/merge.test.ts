/*
 * Checks how the statistics of several devices are combined into one record, and how day streaks
 * are counted. The builders from the testing module create records in which only the fields that
 * matter to a test are overridden. Most cases pass two or more such records to a merge function
 * and compare a few fields of the result. Several of them check that a value is left out, rather
 * than reported wrongly, when a device has sent too little data for it.
 */
import { expect, it } from 'vitest'
import { computeDayStreaks } from '../../contracts/records/usage/activityDays.ts'
import {
  coreStats,
  costTotals,
  heatmap,
  period,
  recent,
  share,
  tokenPeriod,
  recentTokens,
  tokenStats,
} from '../testing/stats.ts'
import { mergeCostStats } from './mergeCosts.ts'
import { mergeProfileCoreStats } from './mergeProfileCoreStats.ts'
import { mergeProfileTokenStats } from './mergeProfileTokenStats.ts'
import { mergeShareEntries, mergeToolRuns } from './rankings.ts'

// The columns are the title, the active days, today's date, the expected current streak and the
// expected longest one. 2025 isn't a leap year, so February 28 and March 1 are adjacent. The third
// row is also unsorted, which shows that the order of the input doesn't matter.
it.each([
  ['that ends today counts as current', ['2025-03-01', '2025-02-28', '2025-02-27'], '2025-03-01', 3, 3],
  ['that ended yesterday still counts as current', ['2025-02-28', '2025-02-27'], '2025-03-01', 2, 2],
  [
    'that ended the day before yesterday counts only as the longest',
    ['2025-02-27', '2025-02-26', '2025-02-28'],
    '2025-03-02',
    0,
    3,
  ],
  ['without days has a length of 0', [], '2025-03-01', 0, 0],
  ['with an invalid date counts as a single day', ['today'], 'today', 1, 1],
])('a streak %s', (_name, days, today, current, longest) => {
  expect(computeDayStreaks(days, today)).toEqual({ current, longest })
})

// One record takes the early return, so even its insights must come through as given instead of
// being computed again.
it('leaves the statistics of a single device unchanged', () => {
  const one = coreStats('mine', { insights: { mostActiveHour: { hour: 9, label: '9 AM', count: 3 } } })
  expect(mergeProfileCoreStats([one])).toEqual({ ...one, scope: 'all' })
})

// The devices were active on January 1 and 2, and on January 3. Neither has a streak above 2 days,
// but the merged days form one of 3.
it('joins the days of two devices into one streak', () => {
  const first = coreStats('first', {
    totals: { totalPrompts: 5, currentStreakDays: 2, longestStreakDays: 2 },
    promptHeatmap: heatmap('2025-01-01', [2, 3, 0]),
  })
  const second = coreStats('second', {
    totals: { totalPrompts: 4, currentStreakDays: 1, longestStreakDays: 1 },
    promptHeatmap: heatmap('2025-01-01', [0, 0, 4]),
  })
  const { totals, promptHeatmap, incompleteDetails } = mergeProfileCoreStats([first, second])
  expect(totals).toMatchObject({
    totalPrompts: 9,
    activeDays: 3,
    currentStreakDays: 3,
    longestStreakDays: 3,
  })
  // The intensities are scaled to the merged maximum of 4, not to the maximum of each device.
  expect(promptHeatmap.cells.map(({ count, intensity }) => [count, intensity])).toEqual([
    [2, 2],
    [3, 3],
    [4, 4],
  ])
  // The cells add up to 5 and 4 prompts, exactly the totals of the two devices, so the streaks
  // count as complete.
  expect(incompleteDetails).toEqual({ skills: false, mcps: false, streaks: false })
})

it('leaves out merged lists and streaks if a device has sent only a part of them', () => {
  const skill = (runCount: number) => ({
    name: 'review',
    displayName: 'Review',
    kind: 'skill' as const,
    runCount,
  })
  const whole = coreStats('whole', { skills: [skill(4)], insights: { totalSkillsUsed: 4 } })
  // The listed skill accounts for 1 of 9 runs and the heatmap for 2 of 8 prompts, so both the
  // skills and the streaks of this device are partial.
  const cut = coreStats('cut', {
    skills: [skill(1)],
    insights: { totalSkillsUsed: 9 },
    totals: { totalPrompts: 8 },
    promptHeatmap: heatmap('2025-01-01', [2]),
  })
  // A single partial device is enough to empty the merged list. The total number of runs doesn't
  // depend on the list and is still added up: 4 + 9 = 13.
  const merged = mergeProfileCoreStats([whole, cut])
  expect(merged).toMatchObject({
    skills: [],
    incompleteDetails: { skills: true, mcps: false, streaks: true },
    insights: { skillsExplored: 0, totalSkillsUsed: 13 },
  })
})

// Both devices have commits, so the merged entry has 4 of them and no main agent. Only the first
// device has a pull request, so that entry keeps its agent.
it('names the main agent for git work only if a single device did all of it', () => {
  const commits = { type: 'commit' as const, label: 'Commits', count: 2, topProvider: 'Claude' }
  const pr = { type: 'pr' as const, label: 'Pull requests', count: 1, topProvider: 'Codex' }
  const merged = mergeProfileCoreStats([
    coreStats('a', { aiActions: [pr, commits] }),
    coreStats('b', { aiActions: [commits] }),
  ])
  expect(merged.aiActions).toEqual([{ type: 'commit', label: 'Commits', count: 4 }, pr])
})

// Seven merged cells cover the last 7 days, where the devices were active on 1 + 2 different days.
// They don't cover 30 days, so the larger of the reported values, 5, stays.
it('recounts the active days of a period if the merged days cover it', () => {
  const activity = recent({ last7d: period({ activeDays: 1 }), last30d: period({ activeDays: 5 }) })
  const of = (id: string, counts: number[]) =>
    coreStats(id, { recent: activity, promptHeatmap: heatmap('2025-01-01', counts) })
  const merged = mergeProfileCoreStats([of('a', [1, 0, 0, 0, 0, 0, 0]), of('b', [0, 1, 1, 0, 0, 0, 0])])
  expect(merged.recent).toMatchObject({ last7d: { activeDays: 3 }, last30d: { activeDays: 5 } })
})

it('finds the busiest hour only if every device reports its hours', () => {
  const hours = [
    { hour: 9, count: 2 },
    { hour: 14, count: 2 },
  ]
  // Hours 9 and 14 have equal counts, so the test also fixes which one wins a tie: the first.
  const told = coreStats('told', { recent: { ...recent(), windowHours: hours } })
  const untold = coreStats('untold', { recent: recent() })
  const mostActiveHour = { hour: 9, count: 4, label: '9 AM' }
  // The same record is used twice under different devices, which doubles the count of hour 9 to 4.
  expect(mergeProfileCoreStats([told, { ...told, device: untold.device }]).insights).toMatchObject({
    mostActiveHour,
  })
  expect(mergeProfileCoreStats([told, untold]).insights.mostActiveHour).toBeUndefined()
})

it.each([
  ['of one month comes from the counts of that month', 30, 5, 'high'],
  ['of a period is unknown if the counts cover only a part of it', 90, 50, undefined],
])('the most used effort level %s', (_name, windowDays, totalPrompts, expected) => {
  // The insight says `low` while the counts of the last 30 days say `high`, so the result shows
  // which source was used. In the second row, the 5 recent prompts aren't all 50, and two devices
  // are involved, so neither source is usable.
  const of = (id: string) =>
    coreStats(id, {
      totals: { totalPrompts },
      promptHeatmap: heatmap('2025-01-01', [], windowDays),
      recent: recent({ last30d: period({ prompts: 5, effortTurns: 5, efforts: [share('high', 5)] }) }),
      insights: { topReasoning: share('low', 9) },
    })
  expect(mergeProfileCoreStats([of('a'), of('b')]).insights.topReasoning?.key).toBe(expected)
})

// The percentages refer to the total of 7 that is passed in, not to the sum of the counts, which
// is 5: 3 of 7 gives 42.9 and 1 of 7 gives 14.3.
it('ranks the merged counts of several devices, and keeps the order of equal ones', () => {
  const lists = [
    [share('a', 1), share('b', 1)],
    [share('c', 3), share('a', 0)],
  ]
  const ranked = mergeShareEntries(lists, 7).map(({ key, percent }) => [key, percent])
  expect(ranked).toEqual([
    ['c', 42.9],
    ['a', 14.3],
    ['b', 14.3],
  ])
  // The runs are listed in ascending order from 0 to 8, so the merge has to reverse them. The
  // entry without any runs is missing from the expected result.
  const runs = Array.from({ length: 9 }, (_, runCount) => ({
    kind: 'mcp' as const,
    name: `${runCount}`,
    displayName: '',
    runCount,
  }))
  expect(mergeToolRuns([runs]).map(({ name }) => name)).toEqual(['8', '7', '6', '5', '4', '3', '2', '1'])
})

it('names the day with the most tokens only if the daily counts include all tokens', () => {
  // The two days add up to the lifetime total of 5100, so the daily counts of this device are
  // complete.
  const days = { ...heatmap('2025-01-01', [5000, 100]), metric: 'tokens' as const }
  const whole = tokenStats('whole', { lifetimeTokens: 5100, tokenHeatmap: days })
  const costs = {
    totals: costTotals(5000),
    days: [{ day: '2025-02-01', totals: costTotals(5000) }],
    providers: [],
    models: [],
    accounts: [],
    pricing: [],
  }
  const priced = tokenStats('priced', { lifetimeTokens: 5000, costs })
  // Both devices reach 5000 tokens on their best day. The day from the heatmap wins the tie over
  // the one from the costs.
  expect(mergeProfileTokenStats([whole, priced])).toMatchObject({
    lifetimeTokens: 10_100,
    peakDay: '2025-01-01',
    peakDayTokens: 5000,
  })
  // The costs by day explain only 5000 of 9000 tokens. A higher day could be among the rest, so no
  // peak is named.
  const merged = mergeProfileTokenStats([whole, { ...priced, lifetimeTokens: 9000 }])
  expect(merged).toMatchObject({ incompletePeak: true, peakDayTokens: 0 })
  expect(merged.peakDay).toBeUndefined()
})

// The amounts of the two USD records are added, while EUR stays separate because no conversion
// takes place. The result is sorted by currency, not by the order of the records.
it('adds up the tokens of a period, and its costs by currency', () => {
  const of = (currency: string) =>
    tokenStats(currency, {
      recent: recentTokens({ today: tokenPeriod({ tokens: 5, observed: [{ currency, amount: 2 }] }) }),
    })
  expect(mergeProfileTokenStats([of('USD'), of('EUR'), of('USD')]).recent?.today).toMatchObject({
    tokens: 15,
    observed: [
      { currency: 'EUR', amount: 2 },
      { currency: 'USD', amount: 4 },
    ],
  })
})

it('splits the daily costs by provider only if all devices with costs have sent them by provider', () => {
  const bucket = (key: string) => ({ key, label: key, totals: costTotals(10) })
  const costs = (provider: string) => ({
    totals: costTotals(10),
    days: [{ day: '2025-01-01', totals: costTotals(10) }],
    providers: [bucket(provider)],
    models: [],
    accounts: [],
    pricing: [],
  })
  // Only `split` has rows by day and provider; the records from `costs` have provider buckets
  // alone.
  const row = { day: '2025-01-01', provider: 'claude', totals: costTotals(10) }
  const split = { ...costs('claude'), dayProviders: [row] }
  const both = mergeCostStats([split, split])
  expect(both.dayProviders).toEqual([{ ...row, totals: both.totals }])
  expect(both.totals).toMatchObject({ tokens: 20, estimatedUsd: 0.02 })
  // A bucket with an empty key names no provider, so its missing rows don't invalidate the split.
  // The bucket for `codex` has 10 tokens that no row explains, so there the split is dropped.
  expect(mergeCostStats([split, costs('')]).dayProviders).toEqual([row])
  expect(mergeCostStats([split, costs('codex')]).dayProviders).toBeUndefined()
})
