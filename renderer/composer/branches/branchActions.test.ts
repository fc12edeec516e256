/*
 * Checks when moving changes to a worktree also opens a new thread there. Each case sends its
 * events while the mocked worktree creation runs, which is when `moveBranchToWorktree` watches for
 * typing.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { openNewThreadInWorktree } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { addProjectWorktree } from '../../threads/actions/worktrees/addProjectWorktree.ts'
import { moveBranchToWorktree } from './branchActions.ts'

vi.mock('../../runtime/bridge.ts')
vi.mock('../../threads/actions/navigation/newThreadDrafts.ts')
vi.mock('../../threads/actions/worktrees/addProjectWorktree.ts')
vi.mock('../../threads/actions/worktrees/worktreeSetup.ts')

afterEach(() => vi.unstubAllGlobals())

/**
 * A plain event with a `key` is enough, as the watcher reads nothing else.
 */
const typing = (key: string) => Object.assign(new Event('keydown'), { key })

// A key counts as typing if its name has one character: "a" does, "Shift" doesn't. "Unidentified"
// doesn't either, so there the `beforeinput` event decides.
it.each([
  ['opens a new thread in the worktree', 'thread', [], true],
  [
    'opens a new thread even if the user has pressed a key that types nothing',
    'thread',
    [typing('Shift')],
    true,
  ],
  ['keeps the current thread open if the user is typing', 'thread', [typing('a')], false],
  [
    'keeps the current thread open if the user is typing on a phone that reports no keys',
    'thread',
    [typing('Unidentified'), new Event('beforeinput')],
    false,
  ],
  ['moves a draft to the worktree even if the user is typing', 'draft', [typing('a')], true],
] as const)('after moving changes to a worktree, %s', async (_name, kind, events, isOpened) => {
  // Calls from the case before would otherwise add to the count.
  vi.mocked(openNewThreadInWorktree).mockClear()
  const page = new EventTarget()
  // The watcher calls the global `addEventListener`, so this makes it listen on `page`.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  const view = kind === 'thread' ? { kind, panes: ['t1'] } : { kind, projectId: 'p1' }
  useAppStore.setState({ projects: [testProject('p1')], view })
  vi.mocked(addProjectWorktree).mockImplementation(async () => {
    for (const event of events) page.dispatchEvent(event)
    return { path: '/w', changesTransferred: true } as never
  })
  await moveBranchToWorktree('p1', 'main')
  expect(openNewThreadInWorktree).toHaveBeenCalledTimes(isOpened ? 1 : 0)
})
