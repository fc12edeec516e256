/*
 * Tests how threads become sidebar rows: their order, their grouping, the limits, and which
 * threads stay visible in spite of them. The table cases create threads from single letters and
 * compare the entries as one line of text, which reads like the list from top to bottom. The last
 * tests cover the name of a worktree and the toggling of projects in the filter.
 */
import { expect, it } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { remoteProjectId } from '../../runtime/values/remoteIds.ts'
import { buildSidebarThreadEntries, groupThreadsForSidebar, type SidebarListInput } from './listEntries.ts'
import { toggleInFilter } from './projectFilter.ts'

/** Creates threads named by letters, and last updated in alphabetical order. */
const threads = (ids: string, more: Record<string, Partial<Thread>> = {}) =>
  ids
    .split('')
    .map((id) => ({ id, projectId: 'p', title: id, updatedAt: id, done: false, ...more[id] }) as Thread)

/**
 * Writes the entries as text: `.a` is a thread inside a group, `[key]` the header of a group,
 * `done3` the label for three finished threads, and `+2` a row that stands for two hidden ones.
 * The default limit of 10 is more than any case has threads, so nothing is hidden unless a case
 * asks for it.
 */
function rows(input: Partial<SidebarListInput>): string {
  const entries = buildSidebarThreadEntries({
    projectId: 'p',
    projectThreads: [],
    sortMode: 'updated',
    collapsedWorktrees: {},
    visibleLimit: 10,
    ...input,
  })
  return entries
    .map((entry) => {
      if (entry.kind === 'thread') return (entry.inGroup ? '.' : '') + entry.thread.id
      if (entry.kind === 'section-label') return `done${entry.doneCount}`
      return entry.kind === 'see-more' ? `+${entry.hiddenCount}` : `[${entry.key}]`
    })
    .join(' ')
}

const done = { done: true }
const grouped = { groupId: 'g' }
/**
 * Has a group as well as a worktree, to show which of them decides.
 */
const inWorktree = { ...grouped, worktreePath: 'w' }
/**
 * Newest first, this gives e and d as active threads, then c, b and a as finished ones.
 */
const someDone = threads('abcde', { a: done, b: done, c: done })

// With a shared limit of 3, e and d take two places and c the third, which leaves +2 for b and a.
// With separate limits of 1 and 2, each part counts for itself: `e +1`, then `c b +1`. Threads
// that may not be hidden come on top of the limit: with a limit of 1, c takes the place, a stays
// as well, and only b is counted as hidden.
it.each<[string, Partial<SidebarListInput>, string]>([
  [
    'starred ones first, finished ones last',
    { projectThreads: threads('abcd', { a: { starred: true }, d: done }) },
    'a c b done1 d',
  ],
  [
    'without groups in the manual order',
    {
      sortMode: 'manual',
      projectThreads: threads('abc', { a: inWorktree, b: { starred: true }, c: inWorktree }),
    },
    'b a c',
  ],
  [
    'by worktree rather than by group',
    { projectThreads: threads('abc', { a: inWorktree, b: grouped, c: inWorktree }) },
    '[wt:w] .c .a b',
  ],
  [
    'separately for equal worktree paths on two machines',
    {
      projectThreads: threads('abcd', {
        a: { worktreePath: 'w' },
        b: { worktreePath: 'w', projectId: remoteProjectId('pc', 'p') },
        c: { worktreePath: 'w', projectId: remoteProjectId('pc', 'p') },
        d: { worktreePath: 'w' },
      }),
    },
    '[wt:w] .d .a [wt:pc\0w] .c .b',
  ],
  [
    'a collapsed group is active while one of its threads is',
    {
      projectThreads: threads('ab', { a: grouped, b: { ...grouped, ...done } }),
      collapsedWorktrees: { 'group:g': true },
    },
    '[group:g]',
  ],
  [
    'candidates keep the order of their experiment',
    {
      projectThreads: threads('ab', { a: grouped, b: grouped }),
      experimentCandidateOrder: new Map([
        ['a', 0],
        ['b', 1],
      ]),
    },
    '[group:g] .a .b',
  ],
  [
    'active and finished threads share a limit',
    { projectThreads: someDone, visibleLimit: 3 },
    'e d done3 c +2',
  ],
  [
    'active and finished threads have separate limits',
    { projectThreads: someDone, visibleLimit: 1, doneVisibleLimit: 2 },
    'e +1 done3 c b +1',
  ],
  [
    'a collapsed section of finished threads still shows an open thread',
    { projectThreads: someDone, collapsedWorktrees: { 'done:p': true }, openThreadIds: new Set('b') },
    'e d done3 b',
  ],
  [
    'threads with background work are never hidden',
    { projectThreads: threads('abc'), visibleLimit: 1, liveBackgroundThreadIds: new Set('a') },
    'c a +1',
  ],
  [
    'threads that wait for the user are never hidden',
    {
      projectThreads: threads('abcd', { a: { attention: 'needs_approval' }, b: { status: 'needs_reply' } }),
      visibleLimit: 1,
    },
    'd b a +1',
  ],
])('sorts and groups threads: %s', (_name, input, expected) => {
  expect(rows(input)).toBe(expected)
})

it('names a worktree by its branch even if its newest thread has no stored branch', () => {
  const projectThreads = threads('ab', {
    a: { worktreePath: '/trees/fix', worktreeBranch: 'fix' },
    b: { worktreePath: '/trees/fix' },
  })
  // Reversed, so that b, the newest, comes first. It has no branch, so the name must come from a.
  expect(groupThreadsForSidebar(projectThreads.toReversed())).toMatchObject([
    { group: { worktreeBranch: 'fix' } },
  ])
})

it.each([
  ['hides them if all projects were shown', undefined, ['a', 'b'], ['c']],
  ['shows all projects if none would remain', 'c', ['c'], null],
  ['removes the filter if it would contain all projects', 'c', ['a', 'b'], null],
])('toggling projects in the filter %s', (_outcome, filter, members, expected) => {
  // The listed projects are a, b and c, as a Set splits the string into letters. Without a filter
  // all of them are shown, so toggling a and b leaves c. Taking c out of a filter of only c, or
  // adding a and b to it, both end in null, which means no filter.
  expect(toggleInFilter(filter ? new Set(filter) : undefined, new Set('abc'), members)).toEqual(expected)
})
