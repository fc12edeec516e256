/*
 * Runs the JSON check on values that just keep each rule and on values that just break it,
 * matching part of the error message to tell which rule was applied.
 */
import { expect, it } from 'vitest'
import { assertJsonWithinBounds } from './jsonBounds.ts'

/**
 * Wraps `innermost` in `depth` lists. The empty list in `nested(64, [])` is therefore at depth 64,
 * the last one allowed, and the text in `nested(65, 'a')` is one too deep.
 */
const nested = (depth: number, innermost: unknown): unknown =>
  depth === 0 ? innermost : [nested(depth - 1, innermost)]
const shared = { a: 1 }
const cyclic: Record<string, unknown> = {}
// The cycle leads through a second object, so it only shows two levels down.
cyclic.self = { cyclic }

// `ä` takes two bytes in UTF-8 and its JSON quotes two more, so a bound of 4 accepts it and 3
// doesn't.
it.each<[string, unknown, number?]>([
  ['the maximum nesting', nested(64, [])],
  ['an object that occurs twice', { a: shared, b: [shared] }],
  ['an object without a prototype', Object.create(null)],
  ['a text of the maximum size', 'ä', 4],
])('accepts JSON data with %s', (_name, value, maxBytes = 1000) => {
  expect(() => assertJsonWithinBounds(value, maxBytes)).not.toThrow()
})

it.each<[string, unknown, string, number?]>([
  ['a text that is nested one level too deep', nested(65, 'a'), 'nesting bound'],
  ['a text that is one byte too long', 'ä', 'byte bound', 3],
  ['a cycle', cyclic, 'cycles'],
  ['a date', { at: new Date(0) }, 'plain objects'],
  ['an undefined property', { a: undefined }, 'JSON values'],
  ['a missing list element', Array(1), 'JSON values'],
  ['NaN', [Number.NaN], 'JSON values'],
  ['a symbol as a key', { [Symbol('a')]: 1 }, 'JSON keys'],
])('rejects JSON data with %s', (_name, value, message, maxBytes = 1000) => {
  expect(() => assertJsonWithinBounds(value, maxBytes)).toThrow(message)
})
