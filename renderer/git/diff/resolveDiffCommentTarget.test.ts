/*
 * Checks the order in which resolveDiffCommentTarget prefers composers, with one row for each step
 * from the review's origin down to a thread that doesn't exist yet.
 */
import { expect, it } from 'vitest'
import { retainSideChatThread } from '../../state/app/sideChats.ts'
import { testThread } from '../../state/app/testStore.ts'
import { resolveDiffCommentTarget } from './resolveDiffCommentTarget.ts'

/**
 * Only "old" and "new" are active threads of the project's own folder. The others were updated
 * later, so each would win as the latest thread if its exclusion failed.
 */
const threads = [
  testThread('old', { updatedAt: '2026-01' }),
  testThread('new', { updatedAt: '2026-02' }),
  testThread('done', { updatedAt: '2026-03', done: true }),
  testThread('in-w', { updatedAt: '2026-04', worktreePath: '/w' }),
  testThread('side-chat', { updatedAt: '2026-05' }),
  testThread('elsewhere', { updatedAt: '2026-05', projectId: 'p2' }),
]

retainSideChatThread('side-chat')

it.each<[string, [string, ...string[]], string | undefined, string | undefined, string]>([
  ['the composer that opened the review', ['new'], undefined, 'old', 'old'],
  [
    'the focused thread, if the review was opened by a composer of another folder',
    ['old'],
    undefined,
    'in-w',
    'old',
  ],
  ['the focused pane', ['new', 'draft:p1#1'], undefined, undefined, 'draft:p1#1'],
  ['the latest active thread of the folder', ['elsewhere'], undefined, undefined, 'new'],
  ['a thread of the same worktree, not a draft of the project', ['draft:p1#1'], '/w', undefined, 'in-w'],
  ['a new thread, if the worktree has none', ['new'], '/x', undefined, 'worktree:p1:/x'],
])('a comment on a diff goes to %s', (_name, panes, worktreePath, origin, composer) => {
  // The last pane has the focus. In the row with "new" and "draft:p1#1", the draft wins although
  // it isn't the first match.
  const shown = { threads, view: { kind: 'thread' as const, panes }, focusedPaneId: panes.at(-1)! }
  expect(resolveDiffCommentTarget(shown, 'p1', worktreePath, origin)).toBe(composer)
})
