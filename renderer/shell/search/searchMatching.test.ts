/*
 * Pins the exact scores, the misses and the highlighted ranges of the search, so a change to the
 * weights of the ranking shows up here.
 */
import { expect, it } from 'vitest'
import { prepareSearchQuery, scoreSearchFields, searchMatchRanges } from './searchMatching.ts'

// "rev" starts a word at offset 4, so it scores 160 - 4 = 156. "gr" matches offsets 0 and 4 and
// skips 3 letters: 70 - 3 = 67. An exact match gets 240 + 200 = 440.
it.each([
  ['rev', 'git review', 156],
  ['vi', 'review', 138],
  ['Thème', 'theme', 440],
  ['git', 'github', 260],
  ['gr', 'git review', 67],
  ['fub', 'follow-up behavior', 62],
  ['stngs', 'settings', 67],
  ['fnd', 'find my way', 69],
  ['  ', 'anything', 0],
])('gives the search "%s" in the text "%s" the score %s', (query, text, score) => {
  expect(scoreSearchFields([{ text, fuzzy: true }], prepareSearchQuery(query))).toBe(score)
})

// The 33 dashes leave a gap one above the limit of 32.
it.each([
  ['az', `a${'-'.repeat(33)}z`],
  ['git push', 'git review'],
  ['term', 'the remote machine'],
  ['git', 'use ignore files'],
  ['notes', 'find my way around the shop'],
])('does not find "%s" in the text "%s"', (query, text) => {
  expect(scoreSearchFields([{ text, fuzzy: true }], prepareSearchQuery(query))).toBeNull()
})

it("gives secondary fields a lower score, and doesn't match them by scattered letters", () => {
  const fields = [
    { text: 'Checkout', fuzzy: true },
    { text: 'bakery', weight: 0.4 },
  ]
  // The full match scores 240 * 0.4 = 96, without the bonus of 200, which needs a weight of at
  // least 1.
  expect(scoreSearchFields(fields, prepareSearchQuery('bakery'))).toBe(96)
  expect(scoreSearchFields(fields, prepareSearchQuery('bkr'))).toBeNull()
})

it.each([
  ['cafe', 'Le CAFE\u0301 noir', ['CAFE\u0301']],
  ['cart', 'İİ 😀 cart', ['cart']],
  ['rev git', 'gitreview', ['gitrev']],
  ['gr', 'git review', ['g', 'r']],
  ['οδος', 'Η ΟΔΟΣ', ['ΟΔΟΣ']],
])('for the search "%s" in the text "%s", marks %j', (query, text, marked) => {
  const ranges = searchMatchRanges(text, prepareSearchQuery(query))
  expect(ranges.map(({ start, end }) => text.slice(start, end))).toEqual(marked)
})
