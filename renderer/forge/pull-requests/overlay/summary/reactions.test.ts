/*
 * Checks how `toggleReaction` changes a list with at most one kind of reaction.
 */
import { expect, it } from 'vitest'
import { toggleReaction } from './toggleReaction.ts'

const heart = (count: number, viewerReacted: boolean) => ({ content: 'HEART', count, viewerReacted })

// Each case gives the list before, whether to add, and the list after. Where both lists are equal,
// the viewer's state already matches, so the count must not move.
it.each([
  ['adds the first one', [], true, [heart(1, true)]],
  ['adds another one', [heart(2, false)], true, [heart(3, true)]],
  ["does not add the user's reaction twice", [heart(2, true)], true, [heart(2, true)]],
  ['removes the last one', [heart(1, true)], false, []],
  ['removes one of several', [heart(3, true)], false, [heart(2, false)]],
  ["removes only the user's own reaction", [heart(3, false)], false, [heart(3, false)]],
])('updates the count of a reaction: %s', (_name, before, add, after) => {
  expect(toggleReaction(before, 'HEART', add)).toEqual(after)
})
