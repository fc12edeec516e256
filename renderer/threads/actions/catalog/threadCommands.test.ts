import { useExperimentsStore } from '../../../state/app/useExperimentsStore.ts'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../../../frame/controls/askToConfirm.ts'
import { toast } from '../../../frame/toast/toast.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadCommand } from '../../../contracts/records/threads/threadCommand.ts'
import { replaceSideChatThreadIds } from '../../../state/app/sideChats.ts'
import { useAppStore } from '../../../state/app/store.ts'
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

describe('a change of a thread', () => {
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
    ['archived', archiveThreadCommand],
    ['archived', () => archiveThreadsCommand([threadOf('t1')!])],
    ['done', toggleThreadDoneCommand],
  ] as const)('is %s only with leave while its agent works', async (field, act) => {
    showChat({ status: 'working' })
    for (const isAllowed of [false, true]) {
      act('t1')
      expect(threadOf('t1')?.[field]).toBe(false)
      useAskedQuestion.getState().asked?.answer(isAllowed)
      await settled()
      expect(threadOf('t1')?.[field]).toBe(isAllowed)
    }
  })

  it('is done with others after a single question', async () => {
    showChat({ status: 'working' })
    const others = [testThread('t2', { status: 'working' }), testThread('t3')]
    useAppStore.setState(({ threads }) => ({ threads: [...threads, ...others] }))
    markThreadsDoneCommand(useAppStore.getState().threads)
    useAskedQuestion.getState().asked?.answer(true)
    await settled()
    expect(useAppStore.getState().threads.map(({ done }) => done)).toEqual([true, true, true])
  })

  it('is unloaded only with leave while its agent works', async () => {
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
    ['with the last thread there that is open', { done: true }, null, 0],
    ['not while another is open', {}, null, 1],
    ['not while a program runs there', { done: true }, 'node', 1],
  ])('ends the terminals of its worktree %s', async (_when, other, program, tabsLeft) => {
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
    ['after a rest', {}],
    ['after a revert, which ends the session', { sessionRef: undefined, canResumeWithConfig: true }],
  ])('asks for no leave while its agent only starts again %s', (_when, before) => {
    showChat({ status: 'launching', attention: 'none', ...before })
    archiveThreadCommand('t1')
    expect(threadOf('t1')?.archived).toBe(true)
  })

  it.each(cases)(
    '%s: shows at once, and stays when its host agrees',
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

  it.each(cases)('%s: is undone when its host refuses', async (_name, before, act) => {
    showChat(before)
    const thread = threadOf('t1')
    const shown = view()
    startOwningHost({}, { sendThreadCommand: async () => refused() })
    act('t1')
    await settled()
    expect(threadOf('t1')).toEqual(thread)
    expect(view()).toBe(shown)
  })

  it('refused after the user went elsewhere, leaves them there', async () => {
    startOwningHost({}, { sendThreadCommand: async () => refused() })
    archiveThreadCommand('t1')
    useAppStore.getState().openSchedules()
    await settled()
    expect(threadOf('t1')?.archived).toBe(false)
    expect(view()).toEqual({ kind: 'schedules' })
  })

  it.each([
    ['at once', 0, 1],
    ['when somebody may have gone on elsewhere', 60_000, 0],
  ])('done ends the agent that its host tells of %s: %i ms later', async (_when, lateMs, ended) => {
    const host = startFakeHost({ closeThread: () => undefined })
    const now = Date.now()
    const clock = vi.spyOn(Date, 'now').mockReturnValue(now)
    startOwningHost({}, { sendThreadCommand: async () => clock.mockReturnValue(now + lateMs) })
    toggleThreadDoneCommand('t1')
    await settled()
    clock.mockRestore()
    expect(host.called('closeThread')).toHaveLength(ended)
  })

  it.each([false, true])(
    'closes the window of an archived thread, but not when restored: %s',
    async (isRestored) => {
      const host = startFakeHost({ closeThreadWindow: () => undefined })
      useThreadWindowsStore.setState({ ownWindowThreadIds: new Set(['t1']) })
      startOwningHost()
      archiveThreadCommand('t1')
      if (isRestored) unarchiveThreadCommand('t1')
      await settled()
      expect(host.called('closeThreadWindow')).toHaveLength(isRestored ? 0 : 1)
      useThreadWindowsStore.setState({ ownWindowThreadIds: new Set() })
    },
  )

  it('that came from the host is not sent back to it', () => {
    const { commands } = startOwningHost()
    runAsHostOriginated(() => renameThreadCommand('t1', 'From the host'))
    expect(threadOf('t1')?.title).toBe('From the host')
    expect(commands).toHaveLength(0)
  })

  it('leaves the candidates of an experiment alone', () => {
    useExperimentsStore.setState({
      experiments: { e1: { id: 'e1', candidates: [{ threadId: 't1' }] } as never },
    })
    archiveThreadCommand('t1')
    toggleThreadDoneCommand('t1')
    deleteThreadWithWorktree('t1')
    expect(threadOf('t1')).toMatchObject({ archived: false, done: false })
  })
})

it('a refused change of a project is undone', async () => {
  startOwningHost({}, { runProjectCommand: async () => refused() })
  setProjectName('p1', 'New name')
  expect(projects()[0]?.name).toBe('New name')
  await settled()
  expect(projects()[0]?.name).toBe('p1')
})

const posix = (path: string) => ({ kind: 'posix' as const, path })

describe('threads that go', () => {
  const ids = ['a', 'b', 'c']
  const shown = () => useAppStore.getState().threads
  const threads = () => ids.map((id) => testThread(id, { worktreePath: id === 'c' ? '/wt/2' : '/wt/1' }))
  beforeEach(() => useAppStore.setState({ projects: [testProject('p1')], threads: threads() }))

  it.each<[string, { threads?: Thread[]; projects?: ReturnType<typeof testProject>[] }]>([
    ['a thread that works in a part of it', { threads: [testThread('b', { worktreePath: '/wt/1/app' })] }],
    ['a project that lies in it', { projects: [{ ...testProject('p2'), location: posix('/wt/1/app') }] }],
  ])('leave the worktree to %s', async (_who, { threads: others = [], projects: inside = [] }) => {
    const { commands } = startOwningHost()
    useAppStore.setState({
      threads: [testThread('a', { worktreePath: '/wt/1' }), ...others],
      projects: [testProject('p1'), ...inside],
    })
    deleteThreadWithWorktree('a', '/wt/1', 'p1')
    await settled()
    expect(commands.map(({ kind }) => kind)).toEqual(['delete'])
  })

  it('take their side chats along, which must keep no worktree', async () => {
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

  it('go with one command where their host understands it', async () => {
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

  it('go one by one where it does not', async () => {
    const { commands } = startOwningHost({}, { supportsBulkThreadRemoval: () => false })
    deleteThreadsCommand(threads())
    await settled()
    expect(commands).toMatchObject(ids.map((id) => ({ kind: 'delete', threadId: `host-${id}` })))
  })

  it('take the worktrees along that nobody else works in', async () => {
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

  it("go one by one where the host keeps one that is an experiment's", async () => {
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

  it('go without the one whose agent has begun to work, also when that has shown since', async () => {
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
  ])('%s, stop only the agents of which the user knew', async (_how, remove) => {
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

  it('go without the worktree that another project uses, and the user learns why it stays', async () => {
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
    ['with a worktree', () => deleteThreadWithWorktree('c', '/wt/2', 'p1'), {}],
    [
      'alone, as another project uses the worktree',
      () => deleteThreadWithWorktree('c', '/wt/2', 'p1'),
      {
        async sendThreadCommand({ kind }: ThreadCommand) {
          if (kind !== 'delete') throw new RemoteRequestError('It is shared.', 409, 'worktree_shared')
        },
      },
    ],
  ])('%s, tell what was seen at the press, not what has arrived since', async (_how, remove, fields) => {
    const sent: ThreadCommand[] = []
    const { sendThreadCommand = async () => undefined, ...others } = fields as Partial<HostConnectionAdapter>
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
  })

  it('before their host has heard of them, need no command', async () => {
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
