/*
 * Checks when a step through the recent threads keeps its anchored order and when it starts again
 * from the current one.
 */
import { expect, it } from 'vitest'
import { stepRecentThreadCycle } from './stepRecentThreadCycle.ts'

/**
 * The last step went to `b`, and the next one forward is `a`.
 */
const atB = { order: ['c', 'b', 'a'], index: 1 }

it.each([
  ['keeps the order that it started with', 'bca', 'b', atB, 1, 'a'],
  ['starts again after the user opened another thread', 'abc', 'a', atB, 1, 'b'],
  ['starts again after a thread was removed', 'bc', 'b', atB, 1, 'c'],
  ['wraps around backwards', 'cba', 'c', null, -1, 'a'],
  ['starts with the newest thread', 'cba', undefined, null, 1, 'c'],
  ['starts backwards with the oldest thread', 'cba', 'x', null, -1, 'a'],
  ['does nothing without other threads', '', 'b', atB, 1, undefined],
] as const)(
  'the shortcut for recent threads %s',
  (_name, order, activeThreadId, anchor, direction, target) => {
    // Each letter is a thread ID, so `'bca'` becomes `['b', 'c', 'a']` and `''` an empty list.
    const step = stepRecentThreadCycle({ candidateOrder: order.split(''), activeThreadId, anchor, direction })
    expect(step.targetThreadId).toBe(target)
  },
)
