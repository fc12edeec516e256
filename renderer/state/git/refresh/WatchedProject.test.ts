/*
 * Runs a `WatchedProject` on fake timers against a bridge whose host calls are recorded, and
 * checks which calls it makes and when. Before each test, a project with one visible worktree is
 * watched and its initial calls are dropped, so that a test sees only what it causes. The stores
 * and the queue for each host outlive a test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { callHost } from '../../../runtime/bridge.ts'
import { refreshProjectGitStatus } from '../status/refreshProjectGitStatus.ts'
import { useAppStore } from '../../app/store.ts'
import { testProject, testThread } from '../../app/testStore.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { testStatus } from '../../../git/testStatus.ts'
import { WatchedProject } from './WatchedProject.ts'

vi.mock('../../../runtime/bridge.ts', { spy: true })

const ANSWER_MS = 10
const project = testProject('p1')
let followed: WatchedProject

async function callsWithin(ms: number): Promise<string[]> {
  await vi.advanceTimersByTimeAsync(ms)
  const names = vi.mocked(callHost).mock.calls.map(([name]) => name)
  vi.mocked(callHost).mockClear()
  return names
}

beforeEach(async () => {
  vi.useFakeTimers()
  const answer = { ...testStatus(), status: testStatus(), statuses: {} }
  vi.mocked(callHost).mockImplementation(
    () => new Promise((resolve) => setTimeout(resolve, ANSWER_MS, answer as never)),
  )
  useAppStore.setState({
    projects: [project],
    threads: [testThread('t1', { worktreePath: '/w' })],
    view: { kind: 'thread', panes: ['t1'] },
  })
  followed = new WatchedProject(project)
  await callsWithin(100)
})

afterEach(async () => {
  followed.stop({ isReachable: false })
  // Lets calls that are under way answer while the clock is still fake. After `useRealTimers`,
  // their timeouts would never fire.
  await callsWithin(100)
  vi.useRealTimers()
})

it('reads the git status of only the changed worktree, at most every two seconds', async () => {
  const calls: string[] = []
  // Each change restarts the 250 ms timer, so it can't fire while changes come every 100 ms. The
  // 2000 ms timer keeps running from the first change, and causes the one call within these 3000
  // ms.
  for (let tick = 0; tick < 30; tick++) {
    followed.changed('/w')
    calls.push(...(await callsWithin(100)))
  }
  expect(calls).toEqual(['gitWorktreeStatusBatch'])
  // The last change came at 2900 ms, so the quick refresh is due at 3150 ms, before this wait ends
  // at 3200 ms.
  expect(await callsWithin(200)).toEqual(['gitWorktreeStatusBatch'])
})

it('combines refreshes that are requested while another one is running', async () => {
  for (const scope of ['status', 'full', 'status'] as const)
    void refreshProjectGitStatus(project, 'manual', scope)
  expect((await callsWithin(100)).filter((name) => !name.includes('Worktree'))).toEqual([
    'getGitStatus',
    'gitProjectSnapshot',
  ])
})

it('fetches again only when the last fetch is old enough', async () => {
  const fetches = async (age: number) => {
    followed.fetchIfOlderThan(age)
    return (await callsWithin(1000)).includes('gitFetch')
  }
  // These run in order, about a second apart. At first there was no fetch yet. Then 1 s is less
  // than 600 s minus 10 s of slack, an age of 0 is due at once, and 1 s is less than 110 s.
  expect([await fetches(600_000), await fetches(600_000), await fetches(0), await fetches(120_000)]).toEqual([
    true,
    false,
    true,
    false,
  ])
})

it("postpones a due git fetch until the host has reported the project's git status", async () => {
  const late = new WatchedProject(testProject('p2'))
  // No status is stored yet, so this only notes that a fetch is owed. `#start` makes up for it
  // after the first refresh.
  late.fetchIfOlderThan(0)
  expect(await callsWithin(1000)).toContain('gitFetch')
  expect(await callsWithin(200_000)).not.toContain('gitFetch')
  late.stop({ isReachable: false })
  useGitStatusStore.getState().clearStatus('p2')
})

it.each([
  ['upstream', 'origin', ['origin', 'upstream']],
  ['work', 'work', ['work']],
])(
  'fetches each remote only once: %s for the current branch, %s for the default branch',
  async (followedRemote, remote, asked) => {
    const status = testStatus({ branch: 'fix', tracking: `${followedRemote}/fix` })
    const branches = [{ name: 'main', current: false, commit: 'a', isRemote: true, remote }]
    useGitStatusStore.getState().setStatus(project.id, status)
    useGitStatusStore.setState({
      branches: { [project.id]: { current: 'fix', defaultBranch: 'main', branches } },
    })
    followed.fetchIfOlderThan(0)
    await vi.advanceTimersByTimeAsync(1000)
    const fetches = vi.mocked(callHost).mock.calls.filter(([name]) => name === 'gitFetch')
    expect(fetches.map(([, payload]) => payload)).toMatchObject(asked.map((name) => ({ remote: name })))
  },
)

it('ignores late answers of git after the project is no longer watched', async () => {
  followed.changed(undefined)
  // The quick refresh starts at 250 ms and its answer arrives at 260 ms, so the project is stopped
  // in between.
  await callsWithin(255)
  useGitStatusStore.getState().clearStatus(project.id)
  followed.stop({ isReachable: true })
  expect(await callsWithin(5000)).toEqual(['gitUnwatchProject'])
  expect(useGitStatusStore.getState().statuses).toEqual({})
})
