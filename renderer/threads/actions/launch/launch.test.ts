import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { HOME_PROJECT_ID } from '../../../contracts/records/projects/project.ts'
import { getGitReviewPanelState, gitReviewPanelKey } from '../../../git/useGitReviewActionStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { recordHostThreadCreation } from '../../../state/threads/hostThreadCreation.ts'
import { testProject } from '../../../state/app/testStore.ts'
import { settleClientSubmission } from '../../submissions/send.ts'
import {
  hostGone,
  itemsOf,
  lostAnswer,
  refused,
  settled,
  showChat,
  startFakeHost,
  startOwningHost,
  stopFakeHosts,
  threadOf,
} from '../testActions.ts'
import { unconfirmedMessages } from '../../history/unconfirmedMessages.ts'
import { setThreadPendingSteer } from '../input/stageForRunningAgent.ts'
import { launchClientSubmission } from './launchClientSubmission.ts'
import { launchThread } from './launchThread.ts'
import { launchProjectSubmission } from './launchProjectSubmission.ts'
import { reportThreadLaunchError } from './reportThreadLaunchError.ts'
import type { ProjectSubmission } from './submission.ts'

vi.mock('../../submissions/send.ts', { spy: true })

const accept = () => ({ threadId: 'new' })
const project = testProject('p1')
const submission: ProjectSubmission = {
  threadId: 'new',
  agentKind: 'codex',
  config: { model: 'm1', mode: 'plan' },
  prompt: 'Fix the login page',
  presentationMode: 'gui',
}
const inWorktree: ProjectSubmission = {
  ...submission,
  worktreeBranch: 'login',
  worktreeIsNewBranch: true,
  worktreeTransferUncommitted: true,
}
const typesOf = (threadId: string) => itemsOf(threadId).map(({ type }) => type)
const outcomeOf = (work: Promise<unknown>) => work.catch((error: Error) => error.message)

beforeEach(() => useAppStore.setState({ projects: [project, testProject(HOME_PROJECT_ID)] }))
afterEach(stopFakeHosts)

describe('a new thread', () => {
  it.each([
    ['starts', accept, 'accepted', 'accepted', 'working', ['user_message']],
    ['is refused', refused, 'Refused.', 'failed', 'error', ['user_message', 'error']],
    ['cannot reach the host', hostGone, 'Host gone.', 'failed', 'error', ['user_message', 'error']],
    [
      'cannot tell whether it has started',
      lostAnswer,
      'Connection lost.',
      'uncertain',
      'working',
      ['user_message'],
    ],
  ])('shows its message and status when it %s', async (_name, start, outcome, draft, status, items) => {
    const snapshot = { status: 'working', attention: 'working', canResumeWithConfig: true }
    const host = startFakeHost({
      startThread: start,
      getThreadSnapshots: () => [{ threadId: 'new', ...snapshot }],
    })
    const drafts: string[] = []
    vi.mocked(settleClientSubmission).mockImplementation(async (_id, state) => void drafts.push(state))
    const launched = launchClientSubmission(project, submission)
    expect(threadOf('new')?.title).toBe('Fix the login page')
    expect(typesOf('new')).toEqual(['user_message'])
    expect(await outcomeOf(launched)).toBe(outcome)
    expect(drafts).toEqual([draft])
    expect(threadOf('new')?.status).toBe(status)
    expect(typesOf('new')).toEqual(items)
    expect(host.called('startThread')).toMatchObject([
      { prompt: 'Fix the login page', userMessageItemId: itemsOf('new')[0]?.id },
    ])
    // Plan mode was meant for this prompt only, so it isn't preselected for the next thread.
    expect(useAppStore.getState().projects[0]?.lastDraftConfig?.mode).toBe('agent')
  })

  it("keeps the configuration for the next chat when it starts in the agent's terminal interface", async () => {
    startFakeHost({ startThread: accept })
    const chosen = { agentKind: 'codex', model: 'm2', approvalPolicy: 'on-request' }
    const launch = { ...submission, config: { model: 'default' }, presentationMode: 'terminal' as const }
    for (const [lastDraftConfig, next] of [
      [chosen, chosen],
      [
        { ...chosen, agentKind: 'claude' },
        { agentKind: 'codex', model: '' },
      ],
    ]) {
      await launchProjectSubmission({ ...project, lastDraftConfig } as typeof project, launch)
      expect(useAppStore.getState().projects[0]?.lastDraftConfig).toEqual({ ...next, worktreeMode: false })
    }
  })

  it('starts before its host receives further messages', async () => {
    const host = startFakeHost({ startThread: accept, setPendingSteer: accept })
    const launched = launchProjectSubmission(project, submission)
    await Promise.all([launched, setThreadPendingSteer(threadOf('new')!, 'And the logout page')])
    const order = host.calls.flatMap(([name]) => (/startThread|Steer/.test(name) ? name : []))
    expect(order).toEqual(['startThread', 'setPendingSteer'])
  })

  it('does not join a group of panes that the user has opened in the meantime', async () => {
    startFakeHost({ startThread: accept })
    const view = { kind: 'thread' as const, panes: ['other'], activeGroupId: 'ovens' }
    useAppStore.setState({ view })
    await launchProjectSubmission(project, { ...submission, focus: false })
    expect(threadOf('new')?.groupId).toBeUndefined()
    expect(useAppStore.getState().view).toBe(view)
  })

  it('shows the same launch error only once', () => {
    showChat()
    reportThreadLaunchError('t1', new Error('No such agent.'))
    reportThreadLaunchError('t1', new Error('No such agent.'))
    expect(typesOf('t1')).toEqual(['error'])
  })
})

describe('a thread with a new worktree', () => {
  const worktree = () => ({ path: '/wt/login' })

  it('appears before its worktree exists, and then starts in it', async () => {
    const host = startFakeHost({ startThread: accept, gitAddWorktree: worktree })
    const launched = launchProjectSubmission(project, inWorktree)
    expect(useAppStore.getState().provisioningWorktreeThreadIds).toEqual({ new: true })
    // While the message is unconfirmed, an empty history from the host doesn't remove it.
    expect(unconfirmedMessages('new')).toHaveLength(1)
    expect(await launched).toBe('accepted')
    expect(threadOf('new')).toMatchObject({ worktreePath: '/wt/login', worktreeBranch: 'login' })
    expect(host.called('startThread')).toMatchObject([{ projectLocation: { path: '/wt/login' } }])
    expect(useAppStore.getState().provisioningWorktreeThreadIds).toEqual({})
  })

  it.each([
    ['the worktree is removed', { worktreeTransferUncommitted: false }, true, true],
    [
      'a branch that existed before is kept',
      { worktreeTransferUncommitted: false, worktreeIsNewBranch: false },
      true,
      false,
    ],
    ['a worktree with the only copy of the changes is kept', {}, false, false],
  ])(
    'if deleted while its worktree is being created, %s',
    async (_name, options, removesWorktree, deletesBranch) => {
      const host = startFakeHost({
        gitAddWorktree: () => {
          useAppStore.getState().deleteThread('new')
          return worktree()
        },
        gitRemoveWorktree: () => undefined,
        gitDeleteBranch: () => undefined,
      })
      expect(await launchProjectSubmission(project, { ...inWorktree, ...options })).toBe('cancelled')
      expect(host.called('startThread')).toHaveLength(0)
      expect(host.called('gitRemoveWorktree')).toHaveLength(removesWorktree ? 1 : 0)
      expect(host.called('gitDeleteBranch')).toHaveLength(deletesBranch ? 1 : 0)
    },
  )

  it('does not start if it is archived while its worktree is being created', async () => {
    const host = startFakeHost({
      gitAddWorktree: () => {
        useAppStore.getState().archiveThread('new')
        return worktree()
      },
    })
    expect(await launchProjectSubmission(project, inWorktree)).toBe('cancelled')
    expect(host.called('startThread')).toHaveLength(0)
    expect(threadOf('new')).toMatchObject({ status: 'inactive', worktreePath: '/wt/login' })
  })

  it("shows an error if its worktree can't be created", async () => {
    startFakeHost({ gitAddWorktree: refused })
    expect(await outcomeOf(launchProjectSubmission(project, inWorktree))).toBe('Refused.')
    expect(typesOf('new')).toEqual(['user_message', 'error'])
    expect(threadOf('new')?.status).toBe('error')
  })

  it('starts without a worktree in Home', async () => {
    const host = startFakeHost({ startThread: accept, gitAddWorktree: worktree })
    const home = useAppStore.getState().projects[1]!
    expect(await launchProjectSubmission(home, inWorktree)).toBe('accepted')
    expect(host.called('gitAddWorktree')).toHaveLength(0)
  })
})

it('blocks commits while the host moves uncommitted changes to a new worktree', async () => {
  startFakeHost()
  const environment = async () => ({ capabilities: { firstMessages: { versions: [1] } } })
  startOwningHost({ environment }, { sessionKey: 'newer' })
  const phase = () => getGitReviewPanelState(gitReviewPanelKey(project.id)).actionPhase
  expect(await launchProjectSubmission(project, inWorktree)).toBe('accepted')
  expect(phase()).toBe('moving-changes')
  useAppStore.getState().setThreadWorktree('new', '/worktrees/login', 'login')
  await settled()
  expect(phase()).toBeNull()
})

describe('a thread on another host', () => {
  const launch = (prompt: string) =>
    outcomeOf(
      launchThread({
        thread: threadOf('new')!,
        projectLocation: project.location,
        prompt,
        initialSize: { cols: 80, rows: 24 },
      }),
    )

  it.each([
    ['in the project', submission, {}, {}],
    [
      'in a new worktree',
      { ...inWorktree, worktreeBaseBranch: 'main' },
      { worktreeBranch: 'login' },
      { newWorktree: { createBranch: true, transferUncommitted: true, startPoint: 'main' } },
    ],
  ])('is created and started by its host with a single command, %s', async (_where, asked, row, place) => {
    const here = startFakeHost()
    const environment = async () => ({ capabilities: { firstMessages: { versions: [1] } } })
    const { commands } = startOwningHost({ environment }, { sessionKey: 'newer' })
    const input = { segments: [{ kind: 'file' as const, path: 'login.ts' }], clientContext: {} }
    expect(await launchProjectSubmission(project, { ...asked, ...input })).toBe('accepted')
    expect(commands).toEqual([
      {
        kind: 'create',
        threadId: 'host-new',
        projectId: 'host-p1',
        title: 'login.ts',
        agentKind: 'codex',
        config: { model: 'm1', mode: 'plan' },
        presentationMode: 'gui',
        ...row,
        firstMessage: {
          prompt: 'Fix the login page',
          userMessageItemId: itemsOf('new')[0]?.id,
          ...input,
          ...place,
        },
      },
    ])
    // The host creates the worktree and the checkpoint, and starts the agent, so this window must not do the
    // same.
    expect(here.calls).toEqual([])
    expect(useAppStore.getState().provisioningWorktreeThreadIds).toEqual({})
  })

  it("is started by this window, with its files and context, if its host can't do that", async () => {
    startFakeHost()
    const starts: object[] = []
    startOwningHost({ startThread: (start: object) => starts.push(start) })
    const input = {
      segments: [{ kind: 'file' as const, path: 'login.ts' }],
      clientContext: { browserFocus: { activeTab: { tabId: 1 } } },
    }
    await launchProjectSubmission(project, { ...submission, ...input })
    expect(starts).toEqual([
      {
        threadId: 'host-new',
        projectLocation: project.location,
        agentKind: 'codex',
        config: submission.config,
        presentationMode: 'gui',
        prompt: 'Fix the login page',
        userMessageItemId: itemsOf('new')[0]?.id,
        initialSize: { cols: 120, rows: 30 },
        ...input,
      },
    ])
  })

  it('repeats its first message while there is no connection, then shows an error', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    startFakeHost()
    const environment = async () => ({ capabilities: { firstMessages: { versions: [1] } } })
    const sendThreadCommand = vi.fn<() => Promise<undefined>>(async () => lostAnswer())
    startOwningHost({ environment }, { sessionKey: 'on a train', sendThreadCommand })
    const launched = outcomeOf(launchProjectSubmission(project, submission))
    await vi.advanceTimersByTimeAsync(60_000)
    expect(typesOf('new')).toEqual(['user_message'])
    sendThreadCommand.mockImplementation(async () => undefined)
    await vi.advanceTimersByTimeAsync(5000)
    expect(await launched).toBe('accepted')
    // The time without a connection doesn't count towards the turn, because no agent was working.
    const { activeTurnStartedAt = '' } = useAppStore.getState().threads.find(({ id }) => id === 'new')!
    expect(Date.now() - Date.parse(activeTurnStartedAt)).toBeLessThan(5000)

    sendThreadCommand.mockImplementation(async () => hostGone())
    const lost = outcomeOf(launchProjectSubmission(project, { ...submission, threadId: 'lost' }))
    await vi.advanceTimersByTimeAsync(180_000)
    expect(await lost).toBe('Host gone.')
    expect(typesOf('lost')).toEqual(['user_message', 'error'])
  })

  it('repeats an unconfirmed first message before it gets the next one', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    startFakeHost()
    const environment = async () => ({ capabilities: { firstMessages: { versions: [1] } } })
    const inputs: unknown[] = []
    const client = { environment, sendThreadInput: (input: object) => inputs.push(input) }
    const sendThreadCommand = vi.fn<(command: object) => Promise<undefined>>(async () => hostGone())
    sendThreadCommand.mockImplementationOnce(async () => lostAnswer())
    startOwningHost(client, { sessionKey: 'in a tunnel', sendThreadCommand })
    recordHostThreadCreation('new', { commandId: 'c1' })
    const lost = outcomeOf(launchProjectSubmission(project, inWorktree))
    await vi.advanceTimersByTimeAsync(180_000)
    expect(await lost).toBe('Connection lost.')

    sendThreadCommand.mockClear()
    sendThreadCommand.mockImplementation(async () => undefined)
    expect(await launch('And the logout page')).toBeUndefined()
    expect(sendThreadCommand.mock.calls).toMatchObject([
      [{ firstMessage: { prompt: 'Fix the login page', newWorktree: { createBranch: true } } }, {}],
    ])
    expect(inputs).toMatchObject([{ threadId: 'host-new', prompt: 'And the logout page' }])
  })

  it('gets its worktree with the next message if its host refused the first one', async () => {
    startFakeHost()
    const environment = async () => ({ capabilities: { firstMessages: { versions: [1] } } })
    const commands: { firstMessage?: object }[] = []
    const sendThreadCommand = async (command: object) => {
      commands.push(command)
      if (commands.length === 1) refused()
    }
    startOwningHost({ environment }, { sessionKey: 'newer', sendThreadCommand })
    recordHostThreadCreation('new', { commandId: 'c1' })
    expect(await outcomeOf(launchProjectSubmission(project, inWorktree))).toBe('Refused.')
    expect(await launch('Fix it now')).toBeUndefined()
    expect(itemsOf('new').find(({ type }) => type === 'user_message')?.payload).toMatchObject({
      clientInputDelivery: 'failed',
    })
    const newWorktree = { createBranch: true, transferUncommitted: true }
    expect(commands.map(({ firstMessage }) => firstMessage)).toMatchObject([
      { prompt: 'Fix the login page', newWorktree },
      { prompt: 'Fix it now', newWorktree },
    ])
  })

  it("is created with its first message, even if the host's capabilities can't be read at first", async () => {
    startFakeHost()
    const environment = vi.fn(async () => ({ capabilities: { firstMessages: { versions: [1] } } }))
    environment.mockImplementationOnce(async () => hostGone())
    const { commands } = startOwningHost({ environment }, { sessionKey: 'busy' })
    expect(await launchProjectSubmission(project, submission)).toBe('accepted')
    expect(commands).toMatchObject([{ kind: 'create', firstMessage: { prompt: 'Fix the login page' } }])
  })

  it('is also deleted on its host if the user deletes it while it is being created', async () => {
    startFakeHost()
    const commands: object[] = []
    const sendThreadCommand = async (command: object) => {
      commands.push(command)
      useAppStore.getState().deleteThread('new')
    }
    startOwningHost({}, { sendThreadCommand })
    expect(await launchProjectSubmission(project, submission)).toBe('cancelled')
    expect(commands).toMatchObject([
      { kind: 'create', threadId: 'host-new', title: 'Fix the login page' },
      { kind: 'delete', threadId: 'host-new' },
    ])
  })

  it('is not deleted on a host that refused to create it', async () => {
    startFakeHost()
    const kinds: string[] = []
    const sendThreadCommand = async ({ kind }: { kind: string }) => {
      kinds.push(kind)
      useAppStore.getState().deleteThread('new')
      if (kind === 'create') refused()
    }
    startOwningHost({}, { sendThreadCommand })
    expect(await outcomeOf(launchProjectSubmission(project, submission))).toBe('Refused.')
    expect(kinds).toEqual(['create'])
  })

  it('repeats the same start request after a lost answer, then sends the next message', async () => {
    startFakeHost()
    const starts: [request: object, options: object][] = []
    const inputs: unknown[] = []
    startOwningHost({
      startThread: (...start: [request: object, options: object]) => {
        starts.push(start)
        return starts.length === 1 ? lostAnswer() : { threadId: 'host-new' }
      },
      sendThreadInput: (input: object) => inputs.push(input),
    })
    expect(await outcomeOf(launchProjectSubmission(project, submission))).toBe('Connection lost.')
    await settled()
    expect(await launch('And the logout page')).toBeUndefined()
    expect(starts).toHaveLength(2)
    expect(starts[1]).toEqual(starts[0])
    expect(inputs).toMatchObject([{ threadId: 'host-new', prompt: 'And the logout page' }])
  })
})
