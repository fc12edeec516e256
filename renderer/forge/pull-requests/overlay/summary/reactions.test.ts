import { expect, it } from 'vitest'
import { toggleReaction } from './toggleReaction.ts'

const heart = (count: number, viewerReacted: boolean) => ({ content: 'HEART', count, viewerReacted })

it.each([
  ['the first one', [], true, [heart(1, true)]],
  ['one more', [heart(2, false)], true, [heart(3, true)]],
  ['one that is there', [heart(2, true)], true, [heart(2, true)]],
  ['the last one back', [heart(1, true)], false, []],
  ['one of several back', [heart(3, true)], false, [heart(2, false)]],
  ['none back', [heart(3, false)], false, [heart(3, false)]],
])('updates the count of a reaction: %s', (_name, before, add, after) => {
  expect(toggleReaction(before, 'HEART', add)).toEqual(after)
})
