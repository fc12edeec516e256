import { expect, it } from 'vitest'
import { parseTokenCountList } from './tokenCounts.ts'

const defaults = [{ tokens: 5 }]

it.each<[unknown, number[]]>([
  ['["1m", 200000, "200k", true, "-4", "many", "1.5k"]', [1500, 200_000, 1_000_000]],
  ['[]', [5]],
  ['{"tokens":1}', [5]],
  ['["many"]', [5]],
  [' ', [5]],
  [undefined, [5]],
])('with the default [5], reads the stored token counts "%s" as %j', (stored, counts) => {
  const list = parseTokenCountList(stored, defaults)
  expect(list.map(({ tokens }) => tokens)).toEqual(counts)
  expect(list).not.toBe(defaults)
})
