import { beforeEach, expect, it, vi } from 'vitest'
import { toast } from '../../frame/toast/toast.ts'
import { filesChanged } from '../../state/git/refresh/filesChanged.ts'
import { testStatus } from '../../git/testStatus.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { pairedHostSession } from '../../runtime/connections/connectionSequences.ts'
import { applyChangedThreadRows } from '../../runtime/catalogSync/catalogSync.ts'
import { noteThreadCommandEvent } from '../../runtime/incomingThreadCommands.ts'
import { remoteProjectId, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { schedulePostActionPrRefresh } from '../../state/git/pullRequests/schedulePostActionPrRefresh.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getRuntimeEventPipeline } from '../../threads/events/getRuntimeEventPipeline.ts'
import { ports } from '../../threads/ports.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { remoteServers } from '../servers/state.ts'
import { applyBoundedSnapshot } from './applySnapshot.ts'
import { handleHostEvent } from './hostEvents.ts'
import { scheduleServerRefresh } from './refresh.ts'

vi.mock('../../state/git/refresh/filesChanged.ts', () => ({ filesChanged: vi.fn() }))
vi.mock('../../state/git/pullRequests/schedulePostActionPrRefresh.ts', () => ({
  schedulePostActionPrRefresh: vi.fn(),
}))
vi.mock('../../runtime/incomingThreadCommands.ts', { spy: true })
vi.mock('../../runtime/catalogSync/catalogSync.ts', { spy: true })
vi.mock('./refresh.ts', () => ({ scheduleServerRefresh: vi.fn(), scheduleOwedRefresh: vi.fn() }))
const warn = vi.spyOn(toast, 'warning').mockReturnValue('')
const notify = vi.fn()

/** In these tests, two hosts have this project and thread, with the same ids. */
const shop = testProject('shop')
const thread = testThread('t1', { projectId: 'shop', worktreePath: '/w' })
const ofDesk = remoteProjectId('desk', 'shop')
const notice = {
  threadId: 't1',
  projectId: 'shop',
  title: 'Bake',
  outcome: 'finished',
  isTerminal: false,
}

const shownThread = (host: string) =>
  useAppStore.getState().threads.find(({ id }) => id === remoteThreadId(host, 't1'))

let seq = 0
const tell = (event: object, readySeq = 0) =>
  handleHostEvent('desk', { type: 'event', seq: ++seq, event }, { readySeq, isShortBreak: false })

beforeEach(() => {
  vi.clearAllMocks()
  vi.spyOn(ports, 'showRemoteUserNotification').mockImplementation(notify)
  useAppStore.setState({ projects: [], threads: [] })
  useGitStatusStore.setState({ statuses: {}, worktreeStatuses: {} })
  disposeConnectedHost('desk')
  for (const host of ['desk', 'laptop']) {
    remoteServers.setState(({ runtime }) => ({
      runtime: { ...runtime, [host]: { status: 'online', projects: [shop], threads: [thread] } },
    }))
    applyRemoteRows(host, [shop], [thread])
  }
})

it.each([
  [
    'changed files',
    { type: 'project-tree-changed', projectId: 'shop', worktreePath: '/w' },
    filesChanged,
    [ofDesk, '/w'],
  ],
  [
    'a push',
    { type: 'remote-forge-activity', projectId: 'shop', worktreePath: '/w', branch: 'fix', action: 'push' },
    schedulePostActionPrRefresh,
    [
      {
        type: 'remote-forge-activity',
        projectId: ofDesk,
        worktreePath: '/w',
        branch: 'fix',
        action: 'push',
      },
    ],
  ],
  [
    'a finished thread',
    { type: 'remote-user-notification', ...notice },
    notify,
    [{ ...notice, threadId: remoteThreadId('desk', 't1'), projectId: ofDesk }],
  ],
  [
    'new threads',
    { type: 'remote-threads-changed' },
    scheduleServerRefresh,
    ['desk', { includeAgentStatuses: false }],
  ],
  [
    'a thread that another window has deleted',
    { type: 'remote-threads-changed', command: { kind: 'delete', threadId: 't1' } },
    noteThreadCommandEvent,
    [{ type: 'remote-threads-changed', command: { kind: 'delete', threadId: 't1' } }, 'desk'],
  ],
  [
    'a newly detected agent',
    { type: 'agent-detected' },
    scheduleServerRefresh,
    ['desk', { includeAgentStatuses: true }],
  ],
  [
    'a cleanup script that failed',
    { type: 'worktree-cleanup-failed', projectName: 'Shop' },
    warn,
    [expect.stringContaining('Shop')],
  ],
  [
    'stashed changes that conflict after a merge',
    { type: 'stash-kept', folder: '/w', reapplyConflicting: true },
    warn,
    [expect.stringContaining('conflict'), { description: '/w', timeout: 0 }],
  ],
  [
    'submodules that were not pushed',
    { type: 'submodules-unpushed', folder: '/w', submodules: ['lib'] },
    warn,
    [expect.stringContaining('submodules'), { description: '/w:\nlib', timeout: 0 }],
  ],
])(
  'handles an event about %s, and converts any ids to those of this window',
  (_what, event, told, payload) => {
    tell(event)
    expect(vi.mocked(told as typeof notify).mock.calls).toEqual([payload])
  },
)

it.each([
  ['a thread in a project that is hidden here', ['shop'], 0],
  ['an event from before this window was open', [], Infinity],
])('shows no notification for %s', (_what, hidden, readySeq) => {
  remoteServers.setState({ excludedProjectIds: { desk: hidden } })
  tell({ type: 'remote-user-notification', ...notice }, readySeq)
  remoteServers.setState({ excludedProjectIds: {} })
  expect(notify).not.toHaveBeenCalled()
})

it.each([
  ['uses it without reloading the list', 0, 0],
  ['also reloads the list if the change is from before this connection', Infinity, 1],
])('when a host sends a changed thread, the client %s', (_what, readySeq, reads) => {
  vi.mocked(applyChangedThreadRows).mockReturnValueOnce(true)
  tell({ type: 'remote-threads-changed', rows: [thread] }, readySeq)
  expect(scheduleServerRefresh).toHaveBeenCalledTimes(reads)
})

it('ignores events that an already loaded history includes', () => {
  const enqueue = vi.spyOn(getRuntimeEventPipeline(), 'enqueueRuntimeBatches')
  const complete = (itemId: string) => {
    const event = { type: 'item.completed', threadId: 't1', itemId }
    tell({ type: 'thread-runtime-event', threadId: 't1', event })
  }
  pairedHostSession('desk').recordApplied(seq + 1, ['t1'])
  complete('known')
  complete('new')
  const taken = enqueue.mock.calls.flatMap(([batches]) => batches).flatMap(({ events }) => events)
  expect(taken).toMatchObject([{ itemId: 'new' }])
})

it.each([
  [{ type: 'thread-state', threadId: 't1', status: 'working', attention: 'none' }, 'working'],
  [{ type: 'thread-exited', threadId: 't1', exitCode: 1 }, 'inactive'],
])('applies %j only to the thread of the host that sent it', (event, status) => {
  tell({ canResumeWithConfig: false, ...event })
  expect(['desk', 'laptop'].map((host) => shownThread(host)?.status)).toEqual([status, 'idle'])
})

it.each([
  ['a patch', (git: object) => tell({ type: 'remote-git-state', patch: git })],
  [
    'the first snapshot',
    (gitState: object) =>
      applyBoundedSnapshot('desk', { snapshotSeq: 1, workspaces: [], gitState } as never, 0),
  ],
])('assigns the git status in %s to the project of the host that sent it', (_source, take) => {
  const status = testStatus({ branch: 'fix' })
  take({ revision: 1, projects: { shop: { ref: { projectId: 'shop' }, status } } })
  expect(useGitStatusStore.getState().statuses).toEqual({ [ofDesk]: status })
})
