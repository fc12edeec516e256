import { expect, it } from 'vitest'
import { FLAT_THREAD_SORT_GROUP, type ThreadDragSource } from './dragData.ts'
import { projectReorderTarget, threadReorderTarget } from './reorderTargets.ts'

it('a project that is dragged down past another goes below it, and above it if dragged up', () => {
  const sort = { initialIndex: 1, index: 1, passed: { type: 'project', projectId: 'b' } } as const
  expect(projectReorderTarget(['a', 'b', 'c'], 'a', sort)).toEqual({ targetId: 'b', placement: 'after' })
  expect(projectReorderTarget(['a', 'b', 'c'], 'c', sort)).toEqual({ targetId: 'b', placement: 'before' })
})

const threads = [{ id: 'a' }, { id: 'done', done: true }, { id: 'b' }, { id: 'star', starred: true }].map(
  (thread) => ({ projectId: 'p', done: false, starred: false, archived: false, ...thread }),
)
const row = (threadId: string, more: Partial<ThreadDragSource> = {}): ThreadDragSource => ({
  type: 'thread',
  threadId,
  projectId: 'p',
  ...more,
})
const flat = { sortGroup: FLAT_THREAD_SORT_GROUP }

it.each([
  ['is placed by the displayed order, in which starred threads come first', row('a'), null, 'b'],
  [
    'can pass threads of other projects in the flat list',
    row('a', flat),
    row('x', { ...flat, projectId: 'q' }),
    'x',
  ],
  ['keeps its place in the flat list if it passed no row', row('a', flat), null, undefined],
  ['keeps its place while sorting is disabled', row('a', { sortDisabled: true }), row('b'), undefined],
])('a dragged thread %s', (_name, source, passed, targetId) => {
  expect(threadReorderTarget(threads, source, { initialIndex: 1, index: 2, passed })?.targetId).toBe(targetId)
})
