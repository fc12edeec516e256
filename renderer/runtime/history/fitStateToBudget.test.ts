/*
 * Checks which threads survive when a state exceeds a budget of 2000 bytes, and how sizes are
 * estimated. The table varies only the fields that mark threads as shown, while the four threads
 * stay the same. The last test covers a state from which nothing can be dropped.
 */
import { expect, it } from 'vitest'
import { estimateValueBytes } from './estimateValueBytes.ts'
import { fitStateToBudget } from './fitStateToBudget.ts'

const thread = (id: string, size: number) => ({ id, title: 'x'.repeat(size) })
const stateOf = (threads: object[], rest: object = {}) => ({ state: { threads, ...rest }, version: 2 })

it('counts shared and cyclic values only once when it estimates a size', () => {
  const node: Record<string, unknown> = {}
  node.self = node
  expect(estimateValueBytes('0123456789')).toBe(36)
  // Object header, entry overhead, key text, and 8 for the reference back to the object already
  // met: 48 bytes.
  expect(estimateValueBytes(node)).toBe(16 + 16 + 2 * 'self'.length + 8)
})

it.each([
  ["only the threads before the first one that doesn't fit", {}, ['a']],
  ['a thread in an open pane', { view: { kind: 'thread', panes: ['d'] } }, ['a', 'd']],
  [
    'a thread in a pane of another group',
    { groupLayouts: { g: { paneLayout: { kind: 'split', children: [{ kind: 'leaf', paneId: 'd' }] } } } },
    ['a', 'd'],
  ],
  ['a thread that must stay loaded', { keepAlivePaneIds: ['c'] }, ['a', 'c']],
])('if the state is too large, keeps %s', (_case, rest, kept) => {
  // The small threads take 296 bytes each and `b` takes 10,096. `c` and `d` would fit by size, but
  // they follow the first thread that doesn't.
  const threads = [thread('a', 100), thread('b', 5000), thread('c', 100), thread('d', 100)]
  const result = fitStateToBudget(stateOf(threads, rest), 2000)
  expect(result).toMatchObject({ kind: 'truncated', droppedThreadCount: 4 - kept.length })
  const { value } = result as { value: ReturnType<typeof stateOf> }
  expect(value.state.threads.map((each) => (each as { id: string }).id)).toEqual(kept)
})

it('drops no threads if the visible ones alone are too large', () => {
  const value = stateOf([thread('a', 5000)], { view: { kind: 'thread', panes: ['a'] } })
  expect(fitStateToBudget(value, 2000)).toEqual({ kind: 'oversized', bytes: estimateValueBytes(value) })
})
