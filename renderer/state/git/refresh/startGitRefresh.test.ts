/*
 * Starts the git refresh for two projects on fake timers, with a bridge that records host calls
 * and keeps the event listeners in a set. The tests then send events through `tell` or change the
 * stores, and check the resulting calls or the stored data. `stop` ends the refresh after each
 * test, but the stores keep their contents.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { callHost, readBridge } from '../../../runtime/bridge.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { useAppStore } from '../../app/store.ts'
import { useFileEditorStore } from '../../files/useFileEditorStore.ts'
import { testProject, testThread } from '../../app/testStore.ts'
import { testStatus } from '../../../git/testStatus.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { startGitRefresh } from './startGitRefresh.ts'

vi.mock('../../../runtime/bridge.ts', { spy: true })

/** The listeners for the host's events. */
const listeners = new Set<(event: unknown) => void>()
const tell = (event: object) => listeners.forEach((listener) => listener(event))
let stop: () => void

type Call = [name: string, payload: { projectLocation?: { path: string } }]

async function callsWithin(ms: number): Promise<Call[]> {
  await vi.advanceTimersByTimeAsync(ms)
  const calls = vi.mocked(callHost).mock.calls.map(([name, payload]) => [name, payload] as Call)
  vi.mocked(callHost).mockClear()
  return calls
}

beforeEach(async () => {
  vi.useFakeTimers()
  vi.stubGlobal('document', { hasFocus: () => true })
  vi.mocked(callHost).mockResolvedValue({ ...testStatus(), status: testStatus(), statuses: {} } as never)
  vi.mocked(readBridge).mockReturnValue({
    onSupervisorEvent(listener: (event: unknown) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  } as never)
  useAppStore.setState({ projects: [testProject('shop'), testProject('site')], threads: [] })
  stop = startGitRefresh()
  await callsWithin(1000)
})
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it.each([
  ['a change in a project', { type: 'git-changed' }, ['/code/shop']],
  ['new files', { type: 'project-tree-changed' }, ['/code/shop']],
  ['ignored files', { type: 'project-tree-changed', gitChanged: false }, []],
])('refreshes only the git data that is affected by %s', async (_what, event, folders) => {
  tell({ projectId: 'shop', ...event })
  // Waits longer than both the 250 ms and the 2000 ms delay of `WatchedProject`, so that late
  // refreshes count too.
  const calls = await callsWithin(3000)
  // A call without a folder adds `undefined` to the set, so the case of ignored files passes only
  // if there was no host call at all.
  expect(new Set(calls.map(([, payload]) => payload.projectLocation?.path))).toEqual(new Set(folders))
})

it('reloads open files when their folder changes or their host is online again', () => {
  const refreshOpenBuffers = vi.fn(async () => undefined)
  const { location } = testProject('shop')
  const rootContext = { projectId: 'shop', projectLocation: location, projectName: 'shop', rootLabel: 'shop' }
  useFileEditorStore.setState({ rootContext, refreshOpenBuffers })
  // The editor shows `shop`, so of these two events only the second may reload its files.
  for (const projectId of ['site', 'shop']) tell({ type: 'project-tree-changed', projectId })
  expect(refreshOpenBuffers).toHaveBeenCalledOnce()

  const setStatus = (status: 'online' | 'offline') =>
    remoteServers.setState({ runtime: { attic: { status } } } as never)
  useAppStore.setState({ projects: [testProject('shop', { remoteServerId: 'attic' })] })
  setStatus('offline')
  // Drops the calls so far, so that the count covers only the change from offline to online.
  refreshOpenBuffers.mockClear()
  setStatus('online')
  expect(refreshOpenBuffers).toHaveBeenCalledOnce()
})

it('removes the git status of a moved project until its new folder has been read', () => {
  expect(useGitStatusStore.getState().statuses.shop).toBeDefined()
  const location = { kind: 'posix', path: '/new/shop' } as const
  // `site` is also a new object, but its folder is the same, so it keeps its status. No time
  // passes before the check, so the old status of `shop` must go at once.
  useAppStore.setState({ projects: [testProject('shop', { location }), testProject('site')] })
  expect(Object.keys(useGitStatusStore.getState().statuses)).toEqual(['site'])
})

it('makes the host watch a worktree when its thread is shown', async () => {
  const inWorktree = testThread('t1', { projectId: 'shop', worktreePath: '/w' })
  useAppStore.setState({ threads: [inWorktree], view: { kind: 'thread', panes: ['t1'] } })
  expect(await callsWithin(1000)).toContainEqual([
    'gitWatchWorktrees',
    { projectId: 'shop', worktreePaths: ['/w'] },
  ])
  // `beforeEach` resets the projects and threads but not the view, so don't leave this pane open
  // for the tests that follow.
  useAppStore.setState({ threads: [], view: { kind: 'home' } })
})

it('stops watching all projects when the git refresh is stopped', async () => {
  // `afterEach` calls `stop` again, so a second call must do no harm.
  stop()
  expect(await callsWithin(1000)).toEqual([
    ['gitUnwatchProject', { projectId: 'shop' }],
    ['gitUnwatchProject', { projectId: 'site' }],
  ])
  expect(listeners.size).toBe(0)
  tell({ type: 'git-changed', projectId: 'shop' })
  // The subscription to the store must have ended as well: a new project isn't watched, even after
  // 700 seconds.
  useAppStore.setState({ projects: [testProject('new')] })
  expect(await callsWithin(700_000)).toEqual([])
})
