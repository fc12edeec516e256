import { expect, it } from 'vitest'
import { textUnits } from './kit.ts'
it('counts UTF-16 units', () => {
  expect(textUnits(1, 1).safeParse('😀').success).toBe(false)
})
