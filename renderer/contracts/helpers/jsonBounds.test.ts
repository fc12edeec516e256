import { expect, it } from 'vitest'
import { assertJsonWithinBounds } from './jsonBounds.ts'

const nested = (depth: number, innermost: unknown): unknown =>
  depth === 0 ? innermost : [nested(depth - 1, innermost)]
const shared = { a: 1 }
const cyclic: Record<string, unknown> = {}
cyclic.self = { cyclic }

it.each<[string, unknown, number?]>([
  ['the deepest list', nested(64, [])],
  ['one object in two places', { a: shared, b: [shared] }],
  ['a record without a prototype', Object.create(null)],
  ['text of exactly the largest size', 'ä', 4],
])('accepts JSON data with %s', (_name, value, maxBytes = 1000) => {
  expect(() => assertJsonWithinBounds(value, maxBytes)).not.toThrow()
})

it.each<[string, unknown, string, number?]>([
  ['a text one level too deep', nested(65, 'a'), 'nesting bound'],
  ['text one byte too long', 'ä', 'byte bound', 3],
  ['a cycle', cyclic, 'cycles'],
  ['a date', { at: new Date(0) }, 'plain objects'],
  ['an absent member', { a: undefined }, 'JSON values'],
  ['a hole in a list', Array(1), 'JSON values'],
  ['a number that is none', [Number.NaN], 'JSON values'],
  ['a symbol as key', { [Symbol('a')]: 1 }, 'JSON keys'],
])('rejects JSON data with %s', (_name, value, message, maxBytes = 1000) => {
  expect(() => assertJsonWithinBounds(value, maxBytes)).toThrow(message)
})
