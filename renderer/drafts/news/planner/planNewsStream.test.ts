/*
 * Runs the planner on invented items and checks the order, spacing and continuation of its slots.
 * A plan is repeatable for a given seed, and rules that must hold for any order are tried with
 * many seeds. Tests of continuation pass the returned stream into the next call, because it
 * carries the slots and the random state.
 */
import { expect, it } from 'vitest'
import type { NewsItem, NewsKind, NewsSources } from '../newsItem.ts'
import { emptyStream, newsStreamTarget, type NewsStream, planNewsStream } from './planNewsStream.ts'

const item = (kind: NewsKind, name: string | number, more: Partial<NewsItem> = {}): NewsItem => ({
  id: `${kind}:${name}`,
  kind,
  icon: null,
  content: null,
  onDismiss() {},
  ...more,
})
const several = (kind: NewsKind, count: number) =>
  Array.from({ length: count }, (_, index) => item(kind, index))

const sources = (some: Partial<NewsSources>): NewsSources => ({
  usage: [],
  insights: [],
  announcements: [],
  discovery: [],
  changelog: [],
  tips: [],
  promotions: [],
  ...some,
})
const idsOf = ({ slots }: NewsStream) => slots.map(({ itemId }) => itemId)
/**
 * The first seed is 0, which `emptyStream` replaces with 1.
 */
const SEEDS = Array.from({ length: 30 }, (_, index) => index * 7919)

it('puts a promotion second, and at least three other items between two promotions', () => {
  const all = sources({
    tips: several('tip', 4),
    discovery: several('discovery', 4),
    promotions: several('promotion', 3),
  })
  for (const seed of SEEDS) {
    const { stream } = planNewsStream(emptyStream(seed), all, 40, 0)
    const places = stream.slots.flatMap(({ kind }, index) => (kind === 'promotion' ? index : []))
    expect(places[0]).toBe(1)
    const gaps = places.slice(1).map((place, index) => place - places[index]!)
    // Positions 1 and 5 have three items between them and differ by 4, so the difference must be
    // greater than 3.
    expect(Math.min(...gaps)).toBeGreaterThan(3)
    const promoted = places.map((place) => idsOf(stream)[place])
    expect(promoted.every((id, index) => id !== promoted[index + 1])).toBe(true)
    // All 4 tips, 4 discoveries and 3 promotions must appear within the 40 slots.
    expect(new Set(idsOf(stream)).size).toBe(11)
  }
})

it('starts the news with an urgent item', () => {
  const all = sources({
    usage: [item('usage', 'low'), item('usage', 'full', { urgent: true })],
    tips: several('tip', 3),
  })
  for (const seed of SEEDS) {
    expect(idsOf(planNewsStream(emptyStream(seed), all, 5, 0).stream)[0]).toBe('usage:full')
  }
})

it('plans more news when few are left, and soon shows news of a new kind', () => {
  const tips = several('tip', 6)
  const first = planNewsStream(emptyStream(1), sources({ tips }), newsStreamTarget(0), 0).stream
  // The target is 5 for position 2, as (2 + 2) / 5 rounds down to 0, and 10 for position 3. With
  // nothing to add, the planner must return the same object, not a copy.
  expect(planNewsStream(first, sources({ tips }), newsStreamTarget(2), 2).stream).toBe(first)
  const longer = planNewsStream(first, sources({ tips }), newsStreamTarget(3), 3).stream
  expect(longer.slots.slice(0, 5)).toEqual(first.slots)
  expect(longer.slots).toHaveLength(10)

  const withNews = sources({ tips, announcements: several('announcement', 1) })
  // The user has seen positions 0 to 2, so those stay. The new kind makes the planner discard the
  // rest, and the announcement must appear within the next three slots.
  const renewed = planNewsStream(longer, withNews, 10, 2).stream
  expect(renewed.slots.slice(0, 3)).toEqual(longer.slots.slice(0, 3))
  expect(idsOf(renewed).slice(3, 6)).toContain('announcement:0')
})

it('drops news that no longer exist, and works with very few items', () => {
  const tips = several('tip', 3)
  const { stream } = planNewsStream(emptyStream(1), sources({ tips }), 5, 0)
  // The slots of the missing tip are removed first, then the plan is filled up to 5 again.
  const fewer = planNewsStream(stream, sources({ tips: tips.slice(1) }), 5, 0)
  expect(fewer.entries).toHaveLength(5)
  expect(fewer.entries.map((entry) => entry.item.id)).not.toContain('tip:0')
  expect(planNewsStream(fewer.stream, sources({}), 5, 0).entries).toEqual([])

  const one = sources({ promotions: several('promotion', 1) })
  // A single promotion without other news is planned once, whatever the target, since it could
  // only repeat itself.
  expect(planNewsStream(emptyStream(1), one, 10, 0).entries).toHaveLength(1)
  const two = planNewsStream(emptyStream(1), sources({ promotions: several('promotion', 2) }), 4, 0).stream
  expect(new Set(idsOf(two).slice(0, 2)).size).toBe(2)
  // Two promotions alternate, because the one shown last is avoided.
  expect(idsOf(two)[0]).toBe(idsOf(two)[2])
})
