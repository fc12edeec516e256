/*
 * Checks the two helpers whose behaviour differs from plain Zod: `textUnits`, which counts UTF-16
 * units, and `lazy`, which puts off building a schema.
 */
import * as z from 'zod'
import { expect, it } from 'vitest'
import { lazy, textUnits } from './kit.ts'

it('measures the length of text in UTF-16 units', () => {
  // The emoji is one code point but two UTF-16 units, so a maximum of 1 must reject it.
  expect(textUnits(1, 1).safeParse('😀').success).toBe(false)
})

it('builds a lazy schema only once, on first use, and supports it in other schemas', () => {
  let built = 0
  const Point = lazy(() => {
    built++
    return z.object({ kind: z.literal('point'), x: z.number() })
  })
  const Named = lazy(() => Point.extend({ name: z.string().default('') }))
  const Shape = lazy(() => z.discriminatedUnion('kind', [Point, z.object({ kind: z.literal('none') })]))
  expect(built).toBe(0)
  expect(Named.parse({ kind: 'point', x: 1 })).toEqual({ kind: 'point', x: 1, name: '' })
  expect(z.array(Shape).safeParse([{ kind: 'point', x: 1 }, { kind: 'none' }]).success).toBe(true)
  expect(Shape.safeParse({ kind: 'point' }).success).toBe(false)
  // `Named` and `Shape` both use `Point`, and several parses went through them, yet all share one
  // build.
  expect(built).toBe(1)
})
