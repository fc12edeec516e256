/*
 * Checks how a stored JSON list of token counts is read, and when the defaults take its place.
 */
import { expect, it } from 'vitest'
import { parseTokenCountList } from './tokenCounts.ts'

const defaults = [{ tokens: 5 }]

it('sorts stored token counts, and removes invalid ones and duplicates', () => {
  // `200000` and `"200k"` give the same count and collapse into one entry; `true`, `-4` and `many`
  // are dropped.
  const list = parseTokenCountList('["1m", 200000, "200k", true, "-4", "many", "1.5k"]', defaults)
  expect(list.map(({ tokens }) => tokens)).toEqual([1500, 200_000, 1_000_000])
})

it.each([
  ['an empty list', '[]'],
  ['an object', '{"tokens":1}'],
  ['a list without valid counts', '["many"]'],
  ['a blank text', ' '],
  ['nothing', undefined],
])('returns a copy of the default token counts if %s is stored', (_name, stored) => {
  const list = parseTokenCountList(stored, defaults)
  expect(list).toEqual(defaults)
  expect(list).not.toBe(defaults)
})
