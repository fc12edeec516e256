/*
 * Checks the calculations behind the cost charts and tables: splitting costs, choosing colors,
 * drawing lines, placing tooltips and filling or grouping days. The cases call the functions
 * directly and render nothing. `costTotals` builds the totals they need, with a token count first
 * and optional overrides second.
 */
import { expect, it } from 'vitest'
import { costTotals } from '../../testing/stats.ts'
import {
  buildCostSegments,
  buildTokenSegments,
  cacheHitRate,
  costPerMillionTokens,
} from './breakdownSegments.ts'
import { buildRuns, findHover } from './chartLayout.ts'
import { listCostBases } from './costBasis.ts'
import { groupIntoWeeks } from './groupIntoWeeks.ts'
import { withQuietDays } from './withQuietDays.ts'
import { smoothLinePath } from './linePath.ts'
import { buildModelPoints } from './modelDays.ts'
import { modelProviderKind, providerColor } from './providerColor.ts'

/**
 * These add up to 2 dollars, on which the expected values below are based.
 */
const categoryCostUsd = { input: 1, output: 0.5, cacheRead: 0.25, cacheWrite: 0.25 }

// Results are in display order: input, cache read, cache write, output, other. The bill of 4
// doubles each category, so the output of 0.5 becomes 1 in fourth place. Estimates aren't scaled:
// 2.004 leaves 0.004, which counts as rounding, while 2.5 leaves 0.5 as other.
it.each([
  ['a bill in another currency', categoryCostUsd, 4, false, [2, 0.5, 0.5, 1, 0]],
  ['an estimate that differs only by rounding', categoryCostUsd, 2.004, true, [1, 0.25, 0.25, 0.5, 0]],
  ['an estimate with a remainder', categoryCostUsd, 2.5, true, [1, 0.25, 0.25, 0.5, 0.5]],
  ['costs without categories', undefined, 3, true, [3]],
  ['no costs', categoryCostUsd, 0, true, []],
])('splits the costs by category for %s: $4', (_name, costs, amount, isEstimate, expected) => {
  const totals = costTotals(10, costs && { categoryCostUsd: costs })
  expect(buildCostSegments(totals, amount, isEstimate).map(({ value }) => value)).toEqual(expected)
})

it('shows no token breakdown if the tokens have no categories', () => {
  const mixed = costTotals(10, { categorizedTokens: 0 })
  expect([buildTokenSegments(mixed), cacheHitRate(mixed)]).toEqual([[], undefined])
  const categories = { input: 1, output: 50, cacheRead: 3, cacheWrite: 0 }
  // The rate is 3 / (1 + 3 + 0). The 50 output tokens don't count, because only input can come
  // from the cache.
  expect(cacheHitRate(costTotals(54, { categories }))).toBe(0.75)
  expect(costPerMillionTokens(2, 500_000)).toBe(4)
})

it('uses the same colour for all profiles of an agent', () => {
  expect(providerColor('codex:work')).toBe(providerColor('codex'))
  expect(providerColor('claude')).not.toBe(providerColor('codex'))
  expect(providerColor('some-agent')).toMatch(/^#/)
  // The provider is missing both without a separator and with nothing in front of it.
  expect([
    modelProviderKind('claude\u001Fopus'),
    modelProviderKind('opus'),
    modelProviderKind('\u001Fopus'),
  ]).toEqual(['claude', undefined, undefined])
})

it('draws a curve that never leaves the range of its points', () => {
  expect(smoothLinePath([{ x: 1, y: 2 }])).toBe('M1.00,2.00')
  const path = smoothLinePath([0, 10, 10, 0, 100].map((y, x) => ({ x, y })))
  // Collects the y of control points as well as of end points. A Bézier curve stays within the
  // bounds of these, so checking them covers the whole curve.
  const heights = [...path.matchAll(/,(-?[\d.]+)/g)].map(([, y]) => Number(y))
  expect([Math.min(...heights), Math.max(...heights)]).toEqual([0, 100])
  // The curve stays flat between equal points.
  expect(path).toContain('C1.33,10.00 1.67,10.00 2.00,10.00')
})

it('interrupts the line of a chart where a value is missing', () => {
  const runs = buildRuns([0, undefined, 5, 7], 7)
  expect(runs.map(({ points, area }) => [points.length, area !== undefined])).toEqual([
    [1, false],
    [2, true],
  ])
})

// One line makes a tooltip of 240 by 76. At x 590 it would end at 842, beyond 600, so it moves to
// 590 - 12 - 240 = 338. The pointer at 900 is first clamped to 600.
it.each([
  ['beside the pointer', { x: 55, y: 10 }, { index: 1, left: 67, top: 22 }],
  ['on the other side of the pointer near the edges', { x: 590, y: 190 }, { index: 9, left: 338, top: 102 }],
  ['inside a narrow chart', { x: 900, y: 0 }, { index: 9, left: 348, top: 12 }],
])('puts the tooltip %s', (_name, pointer, expected) => {
  expect(findHover(pointer, { width: 600, height: 200 }, { points: 10, lines: 1 })).toEqual(expected)
})

it("leaves a gap in the chart on days when a model's share is unknown", () => {
  const day = (number: number, tokens: number) => ({ day: `2025-01-0${number}`, totals: costTotals(tokens) })
  const stats = {
    days: [day(1, 10), day(2, 10), day(3, 10), day(4, 0)],
    dayModels: [
      { ...day(1, 4), model: 'a' },
      { ...day(1, 6), model: 'b' },
      { ...day(2, 10), model: 'b' },
      { ...day(3, 5), model: 'b' },
    ],
  }
  const [basis] = listCostBases(
    { ...stats, totals: costTotals(30), providers: [], models: [], accounts: [], pricing: [] },
    'en',
  )
  const points = buildModelPoints('a', stats, basis!, { inTokens: true, locale: 'en' })
  // On day 2 the listed models add up to all 10 tokens, so `a` had none. On day 3 they explain
  // only 5 of 10, so its usage is unknown. Day 4 had no tokens at all.
  expect(points.map(({ amount }) => amount)).toEqual([4, 0, undefined, 0])
})

it('sums the days of a week under its Monday', () => {
  // 2 March 2025 is a Sunday and belongs to the week before, while 3 and 9 March are the two ends
  // of one week.
  const days = ['2025-03-02', '2025-03-03', '2025-03-09'].map((day) => ({ day, totals: costTotals(1) }))
  expect(groupIntoWeeks({ days }).days.map(({ day, totals }) => [day, totals.tokens])).toEqual([
    ['2025-02-24', 1],
    ['2025-03-03', 2],
  ])
})

// With a step of 7, the days must already be Mondays. From 24 February to 10 March are 14 days,
// which gives 14 / 7 + 1 = 3 entries.
it.each([
  [1, ['2025-02-27', '2025-03-02'], ['2025-02-27 5', '2025-02-28 0', '2025-03-01 0', '2025-03-02 5']],
  [7, ['2025-02-24', '2025-03-10'], ['2025-02-24 5', '2025-03-03 0', '2025-03-10 5']],
  [1, [], []],
] as const)('in steps of %i days, fills the gaps between the days %j: %j', (step, told, shown) => {
  const days = told.map((day) => ({ day, totals: costTotals(5) }))
  expect(withQuietDays({ days }, step).days.map(({ day, totals }) => `${day} ${totals.tokens}`)).toEqual(
    shown,
  )
})
