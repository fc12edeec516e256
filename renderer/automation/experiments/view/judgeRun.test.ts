import { expect, it } from 'vitest'
import { nameSolutions } from './judgeRun.ts'

it.each([
  ['Solution 2 beats candidate #1.', 'B (Solution 2) beats A (Solution 1).'],
  ['Solution 12 is none of them.', 'Solution 12 is none of them.'],
  ['It prints `solution 1` at resolution 2.', 'It prints `solution 1` at resolution 2.'],
])("shows the judge's text %j as %j", (text, named) => {
  expect(nameSolutions(text, ['A (Solution 1)', 'B (Solution 2)'])).toBe(named)
})
