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

const typing = (key: string) => Object.assign(new Event('keydown'), { key })

it.each([
  ['opens a new thread in the worktree', 'thread', [], true],
  ['does so over a key that writes nothing', 'thread', [typing('Shift')], true],
  ['leaves a thread alone to which the user writes meanwhile', 'thread', [typing('a')], false],
  ['leaves it alone on a phone, too', 'thread', [typing('Unidentified'), new Event('beforeinput')], false],
  ['takes the text of a new thread along', 'draft', [typing('a')], true],
] as const)('after moving changes to a worktree, %s', async (_name, kind, events, isOpened) => {
  vi.mocked(openNewThreadInWorktree).mockClear()
  const page = new EventTarget()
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
