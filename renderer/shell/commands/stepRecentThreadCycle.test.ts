import { expect, it } from 'vitest'
import { stepRecentThreadCycle } from './stepRecentThreadCycle.ts'

const atB = { order: ['c', 'b', 'a'], index: 1 }

it.each([
  ['goes on in the order it began with', 'bca', 'b', atB, 1, 'a'],
  ['begins anew when the user went elsewhere', 'abc', 'a', atB, 1, 'b'],
  ['begins anew when a thread is gone', 'bc', 'b', atB, 1, 'c'],
  ['wraps backwards', 'cba', 'c', null, -1, 'a'],
  ['enters at the newest', 'cba', undefined, null, 1, 'c'],
  ['enters backwards at the oldest', 'cba', 'x', null, -1, 'a'],
  ['has nowhere to go', '', 'b', atB, 1, undefined],
] as const)('%s', (_name, order, activeThreadId, anchor, direction, target) => {
  const step = stepRecentThreadCycle({ candidateOrder: order.split(''), activeThreadId, anchor, direction })
  expect(step.targetThreadId).toBe(target)
})
