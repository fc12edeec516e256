import { expect, it } from 'vitest'
import { nameSolutions } from './judgeRun.ts'

const names = ['A (Solution 1)', 'B (Solution 2)']

it("names the solutions in the judge's text", () => {
  expect(nameSolutions('Solution 2 beats candidate #1.', names)).toBe('B (Solution 2) beats A (Solution 1).')
})

it.each(['Solution 12 is none of them.', 'It prints `solution 1` at resolution 2.'])(
  "finds no solution to name in the judge's text %j",
  (text) => {
    expect(nameSolutions(text, names)).toBe(text)
  },
)
