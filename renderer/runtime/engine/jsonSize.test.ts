/*
 * Checks `projectJsonSize` against exact byte counts. One table pairs accepted values with their
 * size, another lists values that must come back as unsupported, and the last test probes the
 * budget limit to the byte. Expected sizes count two bytes per character of JSON text, plus fixed
 * memory for each array or object.
 */
import { expect, it } from 'vitest'
import { projectJsonSize } from './jsonSize.ts'

const shared = { a: 1 }
const cycle: Record<string, unknown> = {}
cycle.self = { cycle }
/**
 * 300 levels exceed the depth limit of 256, so this is refused although its size would fit the
 * budget.
 */
const deep = JSON.parse('['.repeat(300) + ']'.repeat(300)) as unknown
/**
 * 64 bytes for the array or object itself, plus 4 for its two brackets.
 */
const container = 68

it.each<[string, unknown, number]>([
  ['true', true, 8],
  ['false', false, 10],
  ['null', null, 8],
  ['a number', 12.5, 8],
  ['a number that JSON writes as null', Infinity, 8],
  ['a string with a quote, a line break and an emoji', '"\n😀', 2 * '"\\"\\n😀"'.length],
  ['a list', [1, 2], container + 2 + 2 + 2],
  ['a list with missing elements', Array.from({ length: 2 }).fill(undefined, 0, 1), container + 8 + 2 + 8],
  [
    'an object with undefined properties',
    { a: undefined, b: 1, c: undefined, d: 2 },
    container + 2 * 'b"":1,"d":2'.length,
  ],
  ['an object that occurs twice', [shared, shared], container + 2 * (container + 2 * '"a":1'.length) + 2],
  ['a date', new Date(0), 2 * '"1970-01-01T00:00:00.000Z"'.length],
])('the estimated JSON size of %s is $2 bytes', (_name, value, bytes) => {
  expect(projectJsonSize(value, 10_000)).toEqual({ ok: true, bytes })
})

it.each<[string, unknown]>([
  ['a cycle', cycle],
  ['a Map', { map: new Map() }],
  ['binary data', new Uint8Array(2)],
  ['an instance of a class', new (class Thread {})()],
  ['an object that inherits from Date', Object.create(Date.prototype)],
  ['an invalid date', new Date('never')],
  ['a function', { run: () => 1 }],
  [
    'a getter',
    {
      get now() {
        return 1
      },
    },
  ],
  ['undefined', undefined],
  ['data that is nested too deeply', deep],
])('refuses to estimate the JSON size of %s', (_name, value) => {
  expect(projectJsonSize(value, 1e6)).toEqual({ ok: false, reason: 'unsupported' })
})

it('reports JSON as too large only if it exceeds the size limit', () => {
  // The quoted text has 102 characters, so 204 bytes. A total equal to the budget still passes,
  // and a budget one byte smaller fails.
  expect(projectJsonSize(['x'.repeat(100)], container + 204)).toMatchObject({ ok: true })
  expect(projectJsonSize(['x'.repeat(100)], container + 203)).toEqual({ ok: false, reason: 'too large' })
})
