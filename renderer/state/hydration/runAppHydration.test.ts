/*
 * Runs the start of a window, the worktree check and the pull request handling against the real
 * stores and a fake host. Before each test the stores and the `host` object are filled anew. A
 * test then replaces single host methods, starts the code and compares the store or the recorded
 * calls with what it expects. The stores outlive a test, so subscriptions have to be stopped and
 * leftover ids cleared before the next one begins.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { queuePrMergeBaseSync } from '../../git/actions/mergeBaseSync.ts'
import { useAppStore } from '../app/store.ts'
import { replaceSideChatThreadIds } from '../app/sideChats.ts'
import { testProject, testThread } from '../app/testStore.ts'
import { useThreadWindowsStore } from '../app/threadWindows.ts'
import { listedPrKey, mainBranchPrKey } from '../git/prKeys.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { ensureDefaultWorkspaces } from '../../remote/rows/ensureDefaultWorkspaces.ts'
import { ensureThreadHistoryHydrated } from '../../threads/history/hydration.ts'
import { markThreadDoneCommand } from '../../threads/actions/catalog/threadCommands.ts'
import { commitManagedExperimentChange } from '../../automation/experiments/rootExperimentAuthority.ts'
import { useExperimentsStore } from '../app/useExperimentsStore.ts'
import { applyPrWatchStatusEvent } from './prWatchStatus.ts'
import { reconcileExperimentWorktrees } from './reconcileExperimentWorktrees.ts'
import { runAppHydration } from './runAppHydration.ts'
import { watchMergedPullRequests } from './watchMergedPullRequests.ts'

// With `spy: true` the modules keep their real functions but record calls, so a test overrides
// only the functions it names.
vi.mock('../../git/actions/mergeBaseSync.ts', { spy: true })
vi.mock('../../automation/experiments/rootExperimentAuthority.ts', { spy: true })
vi.mock('../../threads/actions/catalog/threadCommands.ts', { spy: true })
vi.mock('../../threads/history/hydration.ts', { spy: true })
vi.mock('../../remote/rows/ensureDefaultWorkspaces.ts', { spy: true })
vi.mock('../../remote/catalog/managedHost.ts', { spy: true })

/**
 * Waits on a real timer, which lets the chained promises of the fake host finish before anything
 * is checked.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5))
/**
 * A working terminal thread is skipped by the loading of histories, which handles only `gui`
 * threads that aren't active.
 */
const running = (id: string, fields: Partial<Thread> = {}) =>
  testThread(id, { status: 'working', presentationMode: 'terminal', ...fields })
const snapshot = (threadId: string) => ({
  threadId,
  status: 'working',
  attention: 'none',
  canResumeWithConfig: false,
})

let closed: string[]
let host: Record<string, unknown>

// The managed host answer is set to false again here because one test turns it to true.
beforeEach(() => {
  vi.mocked(ensureThreadHistoryHydrated).mockResolvedValue(undefined as never)
  vi.mocked(ensureDefaultWorkspaces).mockResolvedValue(undefined as never)
  vi.mocked(isManagedRootHost).mockReturnValue(false)
  closed = []
  useExperimentsStore.setState({ experiments: {} })
  host = {
    // `gone` is missing on purpose: its thread is stored as working although the host runs no
    // agent for it.
    getThreadSnapshots: async () => ['shown', 'side', 'window', 'hidden'].map(snapshot),
    closeThread: async ({ threadId }: { threadId: string }) => closed.push(threadId),
    getSideChatThreadIds: async () => ['side'],
  }
  // Both globals hold the same object, so a test can still change the host by assigning to its
  // properties. Assigning a new object to `host` would have no effect on them.
  vi.stubGlobal('quorvaneHost', host)
  vi.stubGlobal('quorvane', host)
  useThreadWindowsStore.getState().setOwnWindowThreadIds(['window'])
  useAppStore.setState({
    projects: [testProject('p1')],
    threads: ['shown', 'side', 'window', 'hidden', 'gone'].map((id) => running(id)),
    view: { kind: 'thread', panes: ['shown'] },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  // Hydration stores `side` outside the app store, so it would otherwise still count as shown in
  // the next test.
  replaceSideChatThreadIds([])
  useThreadWindowsStore.getState().setOwnWindowThreadIds([])
})

/**
 * Callers must run `undo` at the end, or the store subscriptions of this run would react to the
 * state that the next test sets.
 */
async function hydrate(isRuntimeOwner: boolean) {
  const seen: string[] = []
  const undo = runAppHydration(isRuntimeOwner, {
    onLoaded: () => seen.push('loaded'),
    onSnapshotsReady: () => seen.push('ready'),
  })
  await settled()
  return { seen, undo }
}
const statuses = () =>
  Object.fromEntries(useAppStore.getState().threads.map(({ id, status }) => [id, status]))

describe('the start of a window', () => {
  it("closes only agents whose threads aren't shown in any window", async () => {
    const { seen, undo } = await hydrate(true)
    expect(seen).toEqual(['loaded', 'ready'])
    // Four agents run. `shown` is kept by the view's pane, `side` by the side chats and `window`
    // by its own window, which leaves `hidden`. `gone` has no snapshot, so there is nothing to
    // close.
    expect(closed).toEqual(['hidden'])
    expect(statuses()).toEqual({
      shown: 'working',
      side: 'working',
      window: 'working',
      hidden: 'inactive',
      gone: 'inactive',
    })
    undo()
  })

  it('closes no agents on a host that other clients use too', async () => {
    vi.mocked(isManagedRootHost).mockReturnValue(true)
    // `hidden` is a known thread that nothing shows, so on an unmanaged host it would be closed.
    host.getThreadSnapshots = async () => [{ ...snapshot('hidden'), status: 'needs_approval' }]
    const { undo } = await hydrate(true)
    expect(closed).toEqual([])
    undo()
  })

  it('closes no agents if it is unknown what other windows show', async () => {
    // The failed read makes it unknown whether `hidden` is a side chat elsewhere. Closing is then
    // skipped, but the start still goes on to `ready`.
    host.getSideChatThreadIds = async () => Promise.reject(new Error('busy'))
    const { seen, undo } = await hydrate(true)
    expect(closed).toEqual([])
    expect(seen).toContain('ready')
    undo()
  })

  it("doesn't change the status of threads if another window manages the agents", async () => {
    const { seen, undo } = await hydrate(false)
    // Without ownership both callbacks run before any snapshot is requested, so even `gone` keeps
    // its stored status.
    expect(seen).toEqual(['loaded', 'ready'])
    expect(statuses()).toMatchObject({ hidden: 'working', gone: 'working' })
    undo()
  })

  it("finishes loading even if the host can't report which agents run", async () => {
    host.getThreadSnapshots = async () => Promise.reject(new Error('gone'))
    const { seen, undo } = await hydrate(true)
    expect(seen).toEqual(['loaded', 'ready'])
    undo()
  })
})

it('reloads the list of running agents when the view changes, but not right after the start', async () => {
  const reads = vi.fn(async () => [snapshot('shown')])
  host.getThreadSnapshots = reads
  const { undo } = await hydrate(true)
  // The view is observed only after the first read has finished, so the start causes one read and
  // not two.
  expect(reads).toHaveBeenCalledTimes(1)
  useAppStore.setState({ view: { kind: 'thread', panes: ['hidden'] } })
  await settled()
  expect(reads).toHaveBeenCalledTimes(2)
  undo()
  useAppStore.setState({ view: { kind: 'home' } })
  expect(reads).toHaveBeenCalledTimes(2)
})

it("marks a candidate as inactive if the managed host doesn't run it, unless it's on a paired host", async () => {
  host.getThreadSnapshots = async () => []
  const candidates = ['own', 'paired'].map((threadId) => ({ threadId }))
  useExperimentsStore.setState({ experiments: { e1: { id: 'e1', status: 'running', candidates } as never } })
  const { undo } = await hydrate(true)
  // Threads and view change in a single update, so the refresh caused by the view already finds
  // both launching threads. The empty snapshot list then turns `own` inactive, while
  // `remoteServerId` exempts `paired`.
  useAppStore.setState({
    threads: [
      testThread('own', { status: 'launching' }),
      testThread('paired', { status: 'launching', remoteServerId: 'desk' }),
    ],
    view: { kind: 'schedules' },
  })
  await settled()
  expect(statuses()).toEqual({ own: 'inactive', paired: 'launching' })
  undo()
})

describe("an experiment's worktree", () => {
  const candidate = (threadId: string) => ({
    threadId,
    agentKind: 'codex',
    worktreeBranch: threadId,
    worktreeOwnerToken: `token ${threadId}`,
    worktreeState: 'owned' as const,
    worktreePath: `/old/${threadId}`,
  })
  const experiment = {
    id: 'e1',
    projectId: 'p1',
    status: 'running',
    candidates: ['moved', 'foreign', 'unknown', 'switched'].map(candidate),
  } as unknown as Experiment

  it('is found by its branch after it was moved, unless it has another owner', async () => {
    host.gitListWorktrees = async () => ({
      worktrees: [
        ...['moved', 'foreign', 'unknown'].map((branch) => ({ path: `/new/${branch}`, branch })),
        { path: '/old/switched', branch: 'hotfix' },
      ],
    })
    // `moved` gets its own token back and takes the new path. `foreign` gets another token and its
    // old path is gone, so its worktree is dropped. `unknown` fails, which proves nothing, so its
    // path stays. `switched` isn't asked about: no worktree has its branch, but `/old/switched`
    // still exists, so it stays too.
    host.gitGetWorktreeOwner = async ({ branch }: { branch: string }) => {
      if (branch === 'unknown') throw new Error('busy')
      return { ownerToken: branch === 'moved' ? 'token moved' : 'another' }
    }
    const changes: unknown[] = []
    useExperimentsStore.setState({ experiments: { [experiment.id]: experiment } })
    // Applies the change to the unchanged experiment, whose worktree states still match, and
    // records the rows. This happens during the call, so `changes` is filled once the
    // reconciliation resolves, although that doesn't wait for the commit.
    vi.mocked(commitManagedExperimentChange).mockImplementation(async (_id, change) => {
      changes.push(change(experiment)?.rows)
      return null
    })
    useAppStore.setState({
      threads: experiment.candidates.map(({ threadId, worktreePath }) =>
        testThread(threadId, { worktreePath }),
      ),
    })
    await reconcileExperimentWorktrees()
    expect(useAppStore.getState().threads.map(({ worktreePath }) => worktreePath)).toEqual([
      '/new/moved',
      undefined,
      '/old/unknown',
      '/old/switched',
    ])
    // One commit covers the whole experiment. The two unclear candidates contribute no row.
    expect(changes).toEqual([
      [
        { threadId: 'moved', worktree: { path: '/new/moved', branch: 'moved' } },
        { threadId: 'foreign', worktree: null },
      ],
    ])
  })
})

describe('a merged pull request', () => {
  const summary = (state: string) => ({
    number: 7,
    state,
    isDraft: false,
    title: '',
    url: '',
    headSha: '',
    baseBranch: 'main',
    isCrossRepository: false,
    updatedAt: '',
  })

  it('marks the threads of its worktree as done when neither agent nor user is busy there', async () => {
    const done: string[] = []
    vi.mocked(markThreadDoneCommand).mockImplementation((id) => void done.push(id))
    useAppStore.setState({
      threads: [
        ...['rests', 'written', 'window', 'continued'].map((id) => testThread(id, { worktreePath: '/w' })),
        running('works', { worktreePath: '/w' }),
      ],
    })
    const { saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
    for (const id of ['written', 'continued'])
      saveThreadDraftContent(id, { segments: [{ kind: 'text', content: 'And' }], attachments: [] })
    const stop = watchMergedPullRequests()
    const { setPrData } = useGitStatusStore.getState()
    // Going from open number 6 to merged number 7 isn't a merge that was observed, so nothing may
    // be marked yet. Only 7 going from open to merged counts.
    setPrData('/w', { ...summary('open'), number: 6 })
    setPrData('/w', summary('merged'))
    expect(done).toEqual([])
    setPrData('/w', null)
    setPrData('/w', summary('open'))
    setPrData('/w', summary('merged'))
    // The others are held back by a draft, an own window or a working agent.
    expect(done).toEqual(['rests'])
    // `continued` starts working after the merge, unlike `works`, which was already busy during
    // it. Once both are idle, only `works` may be marked done.
    clearThreadDraftContent('continued')
    useAppStore.setState(({ threads }) => ({
      threads: threads.map((each) => (each.id === 'continued' ? { ...each, status: 'working' } : each)),
    }))
    // Two merged values were set and several threads share the worktree, yet the base is synced a
    // single time.
    expect(queuePrMergeBaseSync).toHaveBeenCalledExactlyOnceWith('p1', summary('merged'))
    useAppStore.setState(({ threads }) => ({ threads: threads.map((each) => ({ ...each, status: 'idle' })) }))
    expect(done).toContain('works')
    expect(done).not.toContain('written')
    expect(done).not.toContain('window')
    // Removes what held back the last two threads: the draft of `written` and the own window of
    // `window`.
    clearThreadDraftContent('written')
    useThreadWindowsStore.getState().setOwnWindowThreadIds([])
    useAppStore.setState({ view: { kind: 'schedules' } })
    expect(done).toEqual(expect.arrayContaining(['written', 'window']))
    expect(done).not.toContain('continued')
    stop()
  })

  it("is shown wherever its branch is checked out, but doesn't replace another pull request", () => {
    const opened = listedPrKey('p1', 'fix', 7)
    useAppStore.setState({ threads: [testThread('t1', { worktreePath: '/w', worktreeBranch: 'fix' })] })
    // `/other` already shows number 15, and the event names that very path. Number 7 must still
    // reach `/w` and the main folder, which are both on `fix`, and update its own listed entry to
    // closed, while 15 stays.
    useGitStatusStore.setState({
      prData: { '/other': { ...summary('open'), number: 15 }, [opened]: summary('open') },
      statuses: { p1: { branch: 'fix' } as never },
    })
    applyPrWatchStatusEvent({
      projectId: 'p1',
      prNumber: 7,
      headBranch: 'fix',
      worktreePath: '/other',
      pr: summary('closed'),
    })
    expect(useGitStatusStore.getState().prData).toMatchObject({
      '/w': { number: 7 },
      '/other': { number: 15 },
      [mainBranchPrKey('p1')]: { number: 7 },
      [opened]: { state: 'closed' },
    })
  })
})
