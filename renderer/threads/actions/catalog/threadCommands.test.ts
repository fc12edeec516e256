import { useExperimentsStore } from '../../../state/app/useExperimentsStore.ts'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../../../frame/controls/askToConfirm.ts'
import { toast } from '../../../frame/toast/toast.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../../../contracts/records/threads/threadCommand.ts'
import { replaceSideChatThreadIds } from '../../../state/app/sideChats.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { useThreadWindowsStore } from '../../../state/app/threadWindows.ts'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { runAsHostOriginated } from '../../../remote/catalog/hostOriginated.ts'
import { setProjectName } from '../projects/projectSettings.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { deleteThreadCommand } from '../removal/deleteThreadCommand.ts'
import { deleteThreadWithWorktree } from '../removal/deleteThreadWithWorktree.ts'
import {
  archiveThreadsCommand,
  deleteThreadsAndWorktreesCommand,
  deleteThreadsCommand,
} from '../removal/removeThreadsCommand.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'
import { closeThreadPaneCommand } from '../sessions/closeThreadSession.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { setConnectionResumePoint } from '../../../runtime/connections/connectionSequences.ts'
import { seenNow } from '../../../runtime/connections/seenNow.ts'
import {
  refused,
  settled,
  showChat,
  startFakeHost,
  startOwningHost,
  stopFakeHosts,
  threadOf,
} from '../testActions.ts'
import {
  archiveThreadCommand,
  markThreadsDoneCommand,
  renameThreadCommand,
  toggleThreadDoneCommand,
  toggleThreadStarCommand,
  unarchiveThreadCommand,
} from './threadCommands.ts'

const view = () => useAppStore.getState().view
const projects = () => useAppStore.getState().projects

beforeEach(() => {
  showChat()
  startFakeHost({ closeThread: () => undefined })
})
afterEach(() => {
  stopFakeHosts()
  useExperimentsStore.setState({ experiments: {} })
  useShellTabStore.setState(useShellTabStore.getInitialState())
})

describe('changing a thread', () => {
  const cases: [
    name: string,
    before: Partial<Thread>,
    act: (id: string) => void,
    after: Partial<Thread>,
    command: object,
  ][] = [
    ['archive', {}, archiveThreadCommand, { archived: true }, { kind: 'archive', unlessAtWork: true }],
    ['unarchive', { archived: true }, unarchiveThreadCommand, { archived: false }, { kind: 'unarchive' }],
    [
      'done',
      { starred: true },
      toggleThreadDoneCommand,
      { done: true, starred: false },
      { kind: 'set-done', done: true, unlessAtWork: true },
    ],
    ['not done', { done: true }, toggleThreadDoneCommand, { done: false }, { kind: 'set-done', done: false }],
    ['star', {}, toggleThreadStarCommand, { starred: true }, { kind: 'set-starred', starred: true }],
    [
      'rename',
      {},
      (id) => renameThreadCommand(id, 'New'),
      { title: 'New' },
      { kind: 'rename', title: 'New' },
    ],
  ]

  it.each([
    ['archived', 'archived', archiveThreadCommand],
    ['archived together with others', 'archived', () => archiveThreadsCommand([threadOf('t1')!])],
    ['marked as done', 'done', toggleThreadDoneCommand],
  ] as const)('asks before a thread with a working agent is %s', async (_change, field, act) => {
    showChat({ status: 'working' })
    for (const isAllowed of [false, true]) {
      act('t1')
      expect(threadOf('t1')?.[field]).toBe(false)
      useAskedQuestion.getState().asked?.answer(isAllowed)
      await settled()
      expect(threadOf('t1')?.[field]).toBe(isAllowed)
    }
  })

  it('asks only once before several threads with working agents are marked as done', async () => {
    showChat({ status: 'working' })
    const others = [testThread('t2', { status: 'working' }), testThread('t3')]
    useAppStore.setState(({ threads }) => ({ threads: [...threads, ...others] }))
    markThreadsDoneCommand(useAppStore.getState().threads)
    useAskedQuestion.getState().asked?.answer(true)
    await settled()
    expect(useAppStore.getState().threads.map(({ done }) => done)).toEqual([true, true, true])
  })

  it('asks before a thread with a working agent is unloaded', async () => {
    showChat({ status: 'working' })
    const host = startFakeHost({ closeThread: () => undefined })
    for (const isAllowed of [false, true]) {
      closeThreadPaneCommand('t1')
      useAskedQuestion.getState().asked?.answer(isAllowed)
      await settled()
      expect(host.called('closeThread')).toEqual(isAllowed ? [{ threadId: 't1' }] : [])
    }
  })

  it.each([
    ['if no other thread there is open', { done: true }, null, 0],
    ['unless another thread there is open', {}, null, 1],
    ['unless a program is running there', { done: true }, 'node', 1],
  ])("ends the terminals of a closed thread's worktree %s", async (_when, other, program, tabsLeft) => {
    showChat({ worktreePath: '/w' })
    startFakeHost({ readTerminalProgram: () => program, closeThread: () => undefined })
    const { threads } = useAppStore.getState()
    useAppStore.setState({ threads: [...threads, testThread('t2', { worktreePath: '/w', ...other })] })
    useShellTabStore.getState().addTab('p1', 'Server', '/w')
    closeThreadPaneCommand('t1')
    await settled()
    expect(useShellTabStore.getState().tabs).toHaveLength(tabsLeft)
  })

  it.each([
    ['after a pause', {}],
    ['after a revert that ended its session', { sessionRef: undefined, canResumeWithConfig: true }],
  ])('archives a thread without asking if its agent is only restarting %s', (_when, before) => {
    showChat({ status: 'launching', attention: 'none', ...before })
    archiveThreadCommand('t1')
    expect(threadOf('t1')?.archived).toBe(true)
  })

  it.each(cases)(
    '%s: the change is shown at once, and kept when the host accepts it',
    async (_name, before, act, after, command) => {
      showChat(before)
      const { commands } = startOwningHost()
      act('t1')
      expect(threadOf('t1')).toMatchObject(after)
      await settled()
      expect(threadOf('t1')).toMatchObject(after)
      expect(commands).toEqual([{ ...command, threadId: 'host-t1' }])
    },
  )

  it.each(cases)('%s: the change is reverted when the host refuses it', async (_name, before, act) => {
    showChat(before)
    const thread = threadOf('t1')
    const shown = view()
    startOwningHost({}, { sendThreadCommand: async () => refused() })
    act('t1')
    await settled()
    expect(threadOf('t1')).toEqual(thread)
    expect(view()).toBe(shown)
  })

  it('stays on a page that the user opened after a change, even if the host then refuses the change', async () => {
    startOwningHost({}, { sendThreadCommand: async () => refused() })
    archiveThreadCommand('t1')
    useAppStore.getState().openSchedules()
    await settled()
    expect(threadOf('t1')?.archived).toBe(false)
    expect(view()).toEqual({ kind: 'schedules' })
  })

  it.each([
    ['ends its agent if the host confirms at once', 0, 1],
    ['keeps its agent if the host confirms late, because others may have continued the thread', 60_000, 0],
  ])('when a thread is marked as done, %s', async (_when, lateMs, ended) => {
    const host = startFakeHost({ closeThread: () => undefined })
    const now = Date.now()
    const clock = vi.spyOn(Date, 'now').mockReturnValue(now)
    startOwningHost({}, { sendThreadCommand: async () => clock.mockReturnValue(now + lateMs) })
    toggleThreadDoneCommand('t1')
    await settled()
    clock.mockRestore()
    expect(host.called('closeThread')).toHaveLength(ended)
  })

  it.each([
    ['closes the window of an archived thread', false],
    ['keeps the window of an archived thread that the user restores at once', true],
  ])('%s', async (_name, isRestored) => {
    const host = startFakeHost({ closeThreadWindow: () => undefined })
    useThreadWindowsStore.setState({ ownWindowThreadIds: new Set(['t1']) })
    startOwningHost()
    archiveThreadCommand('t1')
    if (isRestored) unarchiveThreadCommand('t1')
    await settled()
    expect(host.called('closeThreadWindow')).toHaveLength(isRestored ? 0 : 1)
    useThreadWindowsStore.setState({ ownWindowThreadIds: new Set() })
  })

  it('does not send a change back to the host that it came from', () => {
    const { commands } = startOwningHost()
    runAsHostOriginated(() => renameThreadCommand('t1', 'From the host'))
    expect(threadOf('t1')?.title).toBe('From the host')
    expect(commands).toHaveLength(0)
  })

  it('does not archive, delete or mark as done the candidates of an experiment', () => {
    useExperimentsStore.setState({
      experiments: { e1: { id: 'e1', candidates: [{ threadId: 't1' }] } as never },
    })
    archiveThreadCommand('t1')
    toggleThreadDoneCommand('t1')
    deleteThreadWithWorktree('t1')
    expect(threadOf('t1')).toMatchObject({ archived: false, done: false })
  })
})

it('undoes a change of a project that the host refuses', async () => {
  startOwningHost({}, { runProjectCommand: async () => refused() })
  setProjectName('p1', 'New name')
  expect(projects()[0]?.name).toBe('New name')
  await settled()
  expect(projects()[0]?.name).toBe('p1')
})

const posix = (path: string) => ({ kind: 'posix' as const, path })

describe('removing threads', () => {
  const ids = ['a', 'b', 'c']
  const shown = () => useAppStore.getState().threads
  const threads = () => ids.map((id) => testThread(id, { worktreePath: id === 'c' ? '/wt/2' : '/wt/1' }))
  beforeEach(() => useAppStore.setState({ projects: [testProject('p1')], threads: threads() }))

  it.each<[string, { threads?: Thread[]; projects?: ReturnType<typeof testProject>[] }]>([
    [
      'a thread that works in one of its folders',
      { threads: [testThread('b', { worktreePath: '/wt/1/app' })] },
    ],
    [
      'a project in one of its folders',
      { projects: [{ ...testProject('p2'), location: posix('/wt/1/app') }] },
    ],
  ])('keeps the worktree for %s', async (_who, { threads: others = [], projects: inside = [] }) => {
    const { commands } = startOwningHost()
    useAppStore.setState({
      threads: [testThread('a', { worktreePath: '/wt/1' }), ...others],
      projects: [testProject('p1'), ...inside],
    })
    deleteThreadWithWorktree('a', '/wt/1', 'p1')
    await settled()
    expect(commands.map(({ kind }) => kind)).toEqual(['delete'])
  })

  it('keeps a worktree that the user has created, also if only the host knows that', async () => {
    const done: string[] = []
    const sendThreadCommand = async (command: ThreadCommand) => {
      if (command.kind === 'delete-worktree-group' && command.unlessOfUser)
        throw new RemoteRequestError('Not ours.', 409, 'worktree_of_user')
      done.push(command.kind)
    }
    startOwningHost({}, { sendThreadCommand })
    const worktree = { path: '/wt/2', branch: 'hotfix', commit: 'c', isMain: false, isOwn: false }
    for (const known of [[worktree], []]) {
      useGitStatusStore.getState().setWorktrees('p1', known)
      useAppStore.setState({ threads: threads() })
      deleteThreadWithWorktree('c', '/wt/2', 'p1')
      await vi.waitFor(() => expect(done.splice(0)).toEqual(['delete']))
    }
  })

  it('also removes their side chats, and the worktree that these use', async () => {
    const { commands } = startOwningHost()
    const sideChat = testThread('side', { worktreePath: '/wt/2', parentThreadId: 'c', status: 'working' })
    useAppStore.setState({ threads: [...threads(), sideChat] })
    replaceSideChatThreadIds(['side'])
    deleteThreadWithWorktree('c', '/wt/2', 'p1')
    replaceSideChatThreadIds([])
    await settled()
    expect(commands).toMatchObject([
      { kind: 'delete-worktree-group', threadIds: ['host-c', 'host-side'], unlessOthersWork: ['host-side'] },
    ])
  })

  it('sends a single command for several threads if the host supports that', async () => {
    const { commands } = startOwningHost()
    deleteThreadsCommand(threads())
    await settled()
    expect(commands).toEqual([
      {
        kind: 'remove-threads',
        threadId: 'host-a',
        threadIds: ['host-a', 'host-b', 'host-c'],
        action: 'delete',
        unlessAtWork: true,
      },
    ])
    expect(useAppStore.getState().threads).toHaveLength(0)
  })

  it('removes threads one by one if the host has no command for several', async () => {
    const { commands } = startOwningHost({}, { supportsBulkThreadRemoval: () => false })
    deleteThreadsCommand(threads())
    await settled()
    expect(commands).toMatchObject(ids.map((id) => ({ kind: 'delete', threadId: `host-${id}` })))
  })

  it('also removes worktrees that no other thread uses', async () => {
    const host = startFakeHost({
      closeThread: () => undefined,
      gitRemoveWorktree: () => undefined,
      gitListBranches: () => ({ branches: [] }),
    })
    void deleteThreadsAndWorktreesCommand(threads().slice(1))
    await settled()
    expect(useAppStore.getState().threads.map(({ id }) => id)).toEqual(['a'])
    expect(host.called('gitRemoveWorktree')).toMatchObject([{ path: '/wt/2' }])
  })

  it('archives the other threads if the host keeps one that belongs to an experiment', async () => {
    const sent: unknown[] = []
    startOwningHost(
      {},
      {
        async sendThreadCommand(command) {
          if (command.kind === 'remove-threads' || command.threadId === 'host-b')
            throw new RemoteRequestError('It belongs to an experiment.', 409, 'experiment_owned')
          sent.push(command)
        },
      },
    )
    archiveThreadsCommand(threads())
    await settled()
    expect(ids.map((id) => threadOf(id)?.archived)).toEqual([true, false, true])
    expect(sent).toHaveLength(2)
  })

  it('never removes a thread whose agent has started to work in the meantime', async () => {
    const sent: object[] = []
    startOwningHost(
      {},
      {
        async sendThreadCommand(command) {
          sent.push(command)
          if (command.kind !== 'remove-threads') return
          useAppStore.setState(({ threads: all }) => ({
            threads: all.map((thread) => (thread.id === 'b' ? { ...thread, status: 'working' } : thread)),
          }))
          throw new RemoteRequestError('An agent has begun to work there.', 409, 'agent_at_work')
        },
      },
    )
    deleteThreadsCommand(threads())
    await settled()
    expect(sent.map((command) => 'unlessAtWork' in command)).toEqual([true, true, true, true])
  })

  it.each([
    ['archived', archiveThreadsCommand],
    ['deleted', deleteThreadsCommand],
  ])('when threads are %s, stops only agents that the user saw working', async (_how, remove) => {
    const { commands } = startOwningHost()
    const asSeen = threads().map((thread) =>
      thread.id === 'b' ? { ...thread, status: 'working' as const } : thread,
    )
    useAppStore.setState({ threads: asSeen })
    remove(asSeen)
    useAskedQuestion.getState().asked?.answer(true)
    await settled()
    expect(commands).toHaveLength(2)
    expect(commands).toContainEqual(
      expect.objectContaining({ threadIds: ['host-a', 'host-c'], unlessAtWork: true }),
    )
    expect(commands.find(({ threadId }) => threadId === 'host-b')).not.toHaveProperty('unlessAtWork')
  })

  it('keeps a worktree that another project uses, and tells the user why', async () => {
    const danger = vi.spyOn(toast, 'danger')
    const reason = 'The project "b" lies in this worktree.'
    const sent: string[] = []
    startOwningHost(
      {},
      {
        async sendThreadCommand({ kind }) {
          sent.push(kind)
          if (kind !== 'delete') throw new RemoteRequestError(reason, 409, 'worktree_shared')
        },
      },
    )
    void deleteThreadsAndWorktreesCommand(threads().slice(0, 2))
    await settled()
    expect(sent).toEqual(['remove-threads', 'delete-worktree-group', 'delete', 'delete'])
    expect(danger.mock.calls).toEqual([[expect.any(String), { description: reason }]])
  })

  it.each([
    ['one by one', () => deleteThreadsCommand(shown()), { supportsBulkThreadRemoval: () => false }],
    ['together', () => deleteThreadsCommand(shown()), {}],
    ['with their worktrees', () => void deleteThreadsAndWorktreesCommand(shown()), {}],
    ['with one worktree', () => deleteThreadWithWorktree('c', '/wt/2', 'p1'), {}],
    [
      'without their worktree, because another project uses it',
      () => deleteThreadWithWorktree('c', '/wt/2', 'p1'),
      {
        async sendThreadCommand({ kind }: ThreadCommand) {
          if (kind !== 'delete') throw new RemoteRequestError('It is shared.', 409, 'worktree_shared')
        },
      },
    ],
  ])(
    'tells the host the last event that the user had seen when deleting threads %s',
    async (_how, remove, fields) => {
      const sent: ThreadCommand[] = []
      const { sendThreadCommand = async () => undefined, ...others } =
        fields as Partial<HostConnectionAdapter>
      startOwningHost(
        {},
        { ...others, sendThreadCommand: (command) => (sent.push(command), sendThreadCommand(command)) },
      )
      useAppStore.setState({ threads: threads().map((thread) => ({ ...thread, remoteServerId: 'desk' })) })
      setConnectionResumePoint('desk', 5, 'run')
      remove()
      setConnectionResumePoint('desk', 9, 'run')
      await settled()
      expect(sent.length).toBeGreaterThan(0)
      for (const command of sent) expect(command).toMatchObject({ asSeen: { epoch: 'run', seq: 5 } })
    },
  )

  it('sends no command for a thread that the host has not created yet', async () => {
    const { commands } = startOwningHost()
    useAppStore.getState().createThread({
      threadId: 'new',
      projectId: 'p1',
      agentKind: 'codex',
      config: { model: 'm1' },
      worktreeProvisioning: true,
    })
    deleteThreadCommand(threadOf('new')!, seenNow())
    await settled()
    expect(threadOf('new')).toBeUndefined()
    expect(commands).toHaveLength(0)
  })
})
