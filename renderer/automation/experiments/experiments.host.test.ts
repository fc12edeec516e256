import { chmodSync, existsSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { installStandInAgent } from '../../../e2e/world/standInAgent.ts'
import { type TestFolder, testFolder, testRepository } from '../../../host/git/testRepository.ts'
import { hasGh, startForge } from '../../../host/testing/forge/startForge.ts'
import { PRACTICE_AGENT_KIND } from '../../../host/agents/practiceAgent.ts'
import { script } from '../../../host/testing/driveThread.ts'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import type { TestRequestError } from '../../../host/testing/testClient.ts'
import { useAgentDiscoveryStore } from '../../agents/statuses/useAgentDiscoveryStore.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type {
  ExperimentCommand,
  ExperimentState,
} from '../../contracts/records/automation/experimentCommand.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { toast } from '../../frame/toast/toast.ts'
import { managedRootProtectedThreadIds } from '../../remote/catalog/managedRootOwner.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { noteOwnHostSeen } from '../../runtime/connections/seenNow.ts'
import { publishManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { useAppStore } from '../../state/app/store.ts'
import { launchThread } from '../../threads/actions/launch/launchThread.ts'
import { runWorktreeSetupScript } from '../../threads/actions/worktrees/worktreeSetup.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import {
  getExperimentById,
  listExperiments,
  useExperimentsStore,
} from '../../state/app/useExperimentsStore.ts'
import { getManagedExperimentAuthorityStatus } from './authorityStatus.ts'
import { patchThreads } from './candidateThreads.ts'
import { discardExperiment, retryExperimentCleanup } from './cleanUpExperiment.ts'
import { createExperimentPr } from './createExperimentPr.ts'
import { crownExperimentCandidate } from './crownExperimentCandidate.ts'
import { cancelExperimentJudge, judgeExperiment } from './judgeExperiment.ts'
import { type ExperimentLaunchRequest, launchExperiment, resumeExperimentLaunch } from './launchExperiment.ts'
import { mergeExperimentWinner } from './mergeExperimentWinner.ts'
import { storeExperimentTitle } from './renameExperiment.ts'
import { hydrateManagedExperimentState } from './rootExperimentAuthority.ts'
import { runAppExperiment } from './runAppExperiment.ts'

/*
 * Runs the actions on experiments against a real host with real git. Tests can make the connection lose or
 * refuse requests.
 */

vi.mock('../../threads/actions/launch/launchThread.ts')
vi.mock('../../threads/actions/titles/generateThreadTitle.ts')
vi.mock('../../threads/actions/worktrees/watchProjectWorktrees.ts')
vi.mock('../../threads/actions/worktrees/worktreeSetup.ts', () => ({
  runWorktreeSetupScript: vi.fn(async () => {}),
}))
vi.mock('../../state/git/status/refreshProjectGitStatus.ts', () => ({
  refreshProjectGitStatus: async () => {},
}))
vi.mock('../../remote/catalog/capabilities.ts', () => ({ hostSupportsExperiments: async () => true }))
vi.mock('../../frame/toast/toast.ts')

type Fault = (send: () => Promise<unknown>) => Promise<unknown>
const lost = () => new RemoteRequestError('The line broke.', 0, 'network', { requestMayHaveCommitted: true })
const pass: Fault = (send) => send()
const loseRequest: Fault = () => Promise.reject(lost())
const loseAnswer: Fault = (send) => send().then(loseRequest as () => Promise<never>)
const thrice = (fault: Fault) => [fault, fault, fault]
/** Simulates a command from another window that reaches the host first. */
const overtake: Fault = async (send) => {
  const { revision } = await onHost()
  const command = { kind: 'remove', experimentId: 'other', revision, candidateDisposition: 'delete' }
  await host.client.post('/api/experiments/other/command', command)
  return send()
}

let host: TestHost
let repository: TestFolder
let scratch: TestFolder
let project: Project
/** The simulated network faults for the next calls, by the name of the procedure or command. */
let faults: Record<string, Fault[]>

const overLine = (name: string, send: () => Promise<unknown>) => (faults[name]?.shift() ?? pass)(send)
const onHost = () => host.client.get<ExperimentState>('/api/experiments')
const threadsOnHost = async () => (await host.client.get<{ threads: Thread[] }>('/api/snapshot')).threads
const branches = () => repository.git('branch', '--list', 'quorvane/*').split('\n').filter(Boolean)
const said = (tone: 'danger' | 'warning' | 'success') =>
  vi
    .mocked(toast[tone])
    .mock.calls.map(([text, options]) =>
      [text as string, (options?.description as string) ?? ''].join(' ').trim(),
    )
    .join('\n')

beforeEach(async () => {
  vi.clearAllMocks()
  faults = {}
  scratch = testFolder()
  repository = testRepository({ 'a.txt': 'a\n' })
  host = await startTestHost({ agentPath: scratch.path })
  const added = await host.client.post<{ project: Project }>('/api/projects/command', {
    kind: 'add-existing',
    path: repository.path,
  })
  project = added.project
  useSharedSettingsStore.setState({ worktreeBasePath: join(scratch.path, 'worktrees') })
  useAppStore.setState({ projects: [project], threads: [], view: { kind: 'home' } })
  useExperimentsStore.setState({ experiments: {} })
  vi.mocked(launchThread).mockImplementation(async ({ thread }) =>
    useAppStore
      .getState()
      .updateThreadRuntime(thread.id, { status: 'idle', attention: 'none', canResumeWithConfig: true }),
  )
  const call = (name: string) => (payload: { threadId?: string }) =>
    overLine(name, () => {
      const { threadId, ...terms } = payload
      return name === 'closeThread'
        ? host.client.post(`/api/threads/${threadId}/close`, terms)
        : host.callAsWindow(name, payload)
    })
  vi.stubGlobal(
    'quorvane',
    new Proxy({}, { get: (_bridge, name: string) => (name.startsWith('on') ? undefined : call(name)) }),
  )
  const sendExperimentCommand = (command: ExperimentCommand, options: { commandId: string }) =>
    overLine(command.kind, () =>
      host.client
        .post(`/api/experiments/${command.experimentId}/command`, command, options)
        .catch(({ message, status, code }: TestRequestError) =>
          Promise.reject(new RemoteRequestError(message, status, code)),
        ),
    )
  const threadHistory = (threadId: string) => host.client.get(`/api/threads/${threadId}/history`)
  const client = { experimentState: () => overLine('read', onHost), sendExperimentCommand, threadHistory }
  publishManagedLoopbackHost({ seq: 1, endpoint: '', authority: '', client: client as never })
})

afterEach(async () => {
  await host.stop()
  for (const { path } of [repository, scratch]) rmSync(path, { recursive: true, force: true })
})

const request = (count = 3): ExperimentLaunchRequest => ({
  projectId: project.id,
  baseBranch: 'main',
  prompt: 'Wait... fix login',
  candidates: Array.from({ length: count }, (_, index) => ({
    agentKind: 'none',
    presentationMode: 'gui',
    config: { model: `m${index + 1}` },
  })),
})

/** Creates an experiment in which each candidate has written its own file. */
async function finishedExperiment() {
  const id = (await launchExperiment(request()))!
  const { candidates } = getExperimentById(id)!
  const worktrees = candidates.map(({ worktreePath }) => testFolder(worktreePath))
  worktrees.forEach((worktree, index) => worktree.write({ [`from-${index + 1}.txt`]: 'work\n' }))
  return { id, worktrees, threadIds: candidates.map(({ threadId }) => threadId) }
}

/** Makes git fail while it checks out the worktree with this number, which leaves the worktree incomplete. */
function failCheckoutOf(number: number): void {
  const fail = 'rm "$(git rev-parse --git-dir)/index"; exit 1'
  repository.write({ '.git/hooks/post-checkout': `#!/bin/sh\ncase "$PWD" in *-${number}) ${fail} ;; esac\n` })
  chmodSync(join(repository.path, '.git/hooks/post-checkout'), 0o755)
}

async function expectNothingLeft(): Promise<void> {
  expect((await onHost()).experiments).toEqual({})
  expect([await threadsOnHost(), useAppStore.getState().threads, listExperiments(), branches()]).toEqual([
    [],
    [],
    [],
    [],
  ])
  expect(repository.git('worktree', 'list').trim().split('\n')).toHaveLength(1)
}

describe('launching an experiment', () => {
  it('survives lost responses and conflicts, and the host keeps the experiment after a restart', async () => {
    faults = { create: [loseAnswer], replace: [overtake, loseAnswer] }
    const onAccepted = vi.fn(async () => undefined)
    const id = (await launchExperiment({ ...request(), onAccepted }))!
    expect(said('danger')).toBe('')
    expect(onAccepted).toHaveBeenCalledOnce()
    await host.restart()
    const stored = (await onHost()).experiments[id]!
    expect(stored).toEqual(getExperimentById(id))
    const rows = stored.candidates.map(({ threadId: id, worktreePath }) => ({
      id,
      worktreePath,
      groupId: stored.id,
    }))
    expect(await threadsOnHost()).toMatchObject(rows)
    expect(rows.every(({ worktreePath }) => existsSync(join(worktreePath!, 'a.txt')))).toBe(true)
    const removal = host.client.post('/api/projects/command', { kind: 'remove', projectId: project.id })
    await expect(removal).rejects.toMatchObject({ code: 'experiment_owned' })
    // A phone doesn't show experiments, but can send these commands for each thread of an experiment.
    const sendToThread = (command: { threadId: string; [field: string]: unknown }) =>
      host.client.post(`/api/threads/${command.threadId}/command`, command)
    const threadId = rows[0]!.id
    const bulk = { kind: 'remove-threads', threadIds: rows.map(({ id }) => id) }
    for (const command of [
      { ...bulk, action: 'delete', removeOwnedWorktrees: true },
      { ...bulk, action: 'delete' },
      { ...bulk, action: 'archive' },
      { kind: 'archive', threadId },
      { kind: 'delete', threadId },
      { kind: 'clear-group', threadId },
      { kind: 'set-group', threadId, groupId: 'mine', groupName: 'Mine' },
    ])
      await expect(sendToThread({ threadId, ...command })).rejects.toMatchObject({ code: 'experiment_owned' })

    // The phone can add an unrelated thread to the experiment's group, and must be able to remove it again.
    const guest = {
      threadId: 'guest',
      projectId: project.id,
      title: 'Mine',
      agentKind: 'none',
      config: { model: 'm' },
    }
    await sendToThread({ kind: 'create', ...guest, groupId: stored.id, groupName: stored.title })
    await sendToThread({ kind: 'clear-group', threadId: 'guest' })
    await sendToThread({ kind: 'archive', threadId: 'guest' })
  })

  it.each([
    ['a single candidate', { candidates: [{ agentKind: 'none', config: { model: 'm' } }] }, /at least two/],
    ['a blank prompt', { prompt: '  ' }, /needs a prompt/],
    ['a prompt that is too long', { prompt: 'x'.repeat(100_001) }, /too long/],
    ['a base branch that is not local', { baseBranch: 'origin/main' }, /local branch/],
  ])('refuses %s before anything is prepared', async (_name, fields, message) => {
    const prepareSegments = vi.fn(async () => [])
    expect(await launchExperiment({ ...request(), ...fields, prepareSegments })).toBeNull()
    expect(said('danger')).toMatch(message)
    expect(prepareSegments).not.toHaveBeenCalled()
  })

  it('continues with two candidates when a third worktree fails, and removes its remains', async () => {
    failCheckoutOf(2)
    const onAccepted = vi.fn(async () => undefined)
    const id = (await launchExperiment({ ...request(), onAccepted }))!
    expect(getExperimentById(id)!.candidates.map((one) => one.worktreeState)).toEqual([
      'owned',
      'removed',
      'owned',
    ])
    const { id: threadId, status, agentKind, config } = (await threadsOnHost())[1]!
    expect(status).toBe('error')
    const start = { kind: 'start', projectId: project.id, agentKind, config, prompt: 'Go on' }
    await expect(host.client.post(`/api/threads/${threadId}/command`, start)).rejects.toThrow('no worktree')
    expect(branches()).toHaveLength(2)
    expect(onAccepted).not.toHaveBeenCalled()
  })

  it.each([
    ['only one worktree could be created', () => failCheckoutOf(2)],
    ['the response about the worktrees was lost', () => (faults.createExperimentWorktrees = [loseAnswer])],
  ])('leaves nothing behind when %s', async (_name, provoke) => {
    provoke()
    expect(await launchExperiment(request(2))).toBeNull()
    await expectNothingLeft()
  })

  it.each(['with its worktrees', 'before its worktrees exist'])(
    'resumes after a reload without prompting an agent twice (%s)',
    async (place) => {
      vi.mocked(launchThread).mockResolvedValue()
      const id = (await launchExperiment(request()))!
      const { candidates } = getExperimentById(id)!
      const [asked, ...waiting] = candidates.map(({ threadId }) => threadId)
      const { agentKind, config } = (await threadsOnHost())[0]!
      const start = { threadId: asked, agentKind, config, prompt: 'Fix', projectLocation: project.location }
      await host.client.post('/api/threads/start', start)
      if (place === 'before its worktrees exist') {
        // Change the host's record of the experiment to what it contains while worktrees are still being
        // created.
        const { revision, experiments } = await onHost()
        const pending = candidates.map(({ worktreePath: _path, ...one }) => ({
          ...one,
          worktreeState: 'pending',
        }))
        const record = { ...experiments[id], candidates: pending }
        const command = { kind: 'replace', experimentId: id, revision, record }
        await host.client.post(`/api/experiments/${id}/command`, command)
        await hydrateManagedExperimentState()
      }
      vi.mocked(launchThread).mockClear()
      useAppStore.setState({ projects: [{ ...project, scripts: { actions: [], setupScript: 'npm ci' } }] })
      expect(await resumeExperimentLaunch(id)).toBe(true)
      expect(vi.mocked(launchThread).mock.calls.map(([{ thread }]) => thread.id)).toEqual(waiting)
      expect((await onHost()).experiments[id]!.candidates).toEqual(candidates)

      // The window may have closed before it ran the worktree's setup script, so the next window must run it.
      const pathsSetUp = () => vi.mocked(runWorktreeSetupScript).mock.calls.map(([, path]) => path)
      const paths = candidates.map(({ worktreePath }) => worktreePath!)
      expect(pathsSetUp().toSorted()).toEqual(paths.toSorted())
      vi.mocked(runWorktreeSetupScript).mockClear()
      useShellTabStore.getState().addTab(project.id, 'Setup', paths[0])
      await resumeExperimentLaunch(id)
      expect(pathsSetUp()).not.toContain(paths[0])
    },
  )

  it("keeps the record of worktrees that it couldn't remove, so that they can be discarded", async () => {
    faults = { createExperimentWorktrees: [loseAnswer], removeExperimentWorktrees: [loseRequest] }
    const id = (await launchExperiment(request()))!
    expect(branches()).toHaveLength(3)
    expect(launchThread).not.toHaveBeenCalled()
    expect(await discardExperiment(id)).toBe(true)
    await expectNothingLeft()
  })

  it('keeps showing the new threads if the lists are refreshed before the host has created them', async () => {
    const shown: boolean[] = []
    faults.create = [
      async (send) => {
        const kept = managedRootProtectedThreadIds()
        shown.push(...useAppStore.getState().threads.map(({ id }) => kept.has(id)))
        return send()
      },
    ]
    await launchExperiment(request())
    expect(shown).toEqual([true, true, true])
    expect([...managedRootProtectedThreadIds()]).toEqual([])
  })

  it('keeps showing an experiment that the host may have created, and can discard it', async () => {
    faults.create = thrice(loseRequest)
    expect(await launchExperiment(request())).toBeNull()
    await hydrateManagedExperimentState()
    expect(await discardExperiment(listExperiments()[0]!.id)).toBe(true)
    await hydrateManagedExperimentState()
    await expectNothingLeft()
  })
})

describe('the shared state of experiments', () => {
  it("gives up saving a title after three conflicts, and prefers the user's title to a generated one", async () => {
    const { id } = await finishedExperiment()
    faults.replace = thrice(overtake)
    await expect(storeExperimentTitle(id, 'Lost')).rejects.toMatchObject({
      name: 'ManagedExperimentConflictError',
    })
    await storeExperimentTitle(id, 'Mine')
    await storeExperimentTitle(id, 'Generated', 'Wait... fix login')
    expect((await threadsOnHost()).map(({ groupName }) => groupName)).toEqual(['Mine', 'Mine', 'Mine'])
  })

  it('stays as it is when a response is outdated or missing', async () => {
    const { id } = await finishedExperiment()
    faults.read = [
      (send) => send().then((old) => storeExperimentTitle(id, 'New').then(() => old)),
      pass,
      loseRequest,
    ]
    expect(await hydrateManagedExperimentState()).toBe(true)
    expect(await hydrateManagedExperimentState()).toBe(false)
    expect(getManagedExperimentAuthorityStatus().status).toBe('failed')
    expect(getExperimentById(id)!.title).toBe('New')
  })

  it('runs an action only if its caller has seen the latest revision', async () => {
    const { id: experimentId } = await finishedExperiment()
    const discard = async (behind: number, admit: () => Promise<void>) => {
      const revision = Number((await onHost()).revision) - behind
      return runAppExperiment({ experimentId, input: { action: 'discard', experimentId, revision } }, admit)
    }
    await expect(discard(1, () => expect.unreachable())).rejects.toThrow('revision changed. Read')
    await expect(discard(0, () => storeExperimentTitle(experimentId, 'Moved'))).rejects.toThrow(
      'during admission',
    )
    expect(await discard(0, async () => undefined)).toEqual({ experimentId, ok: true })
  })
})

describe('merging the winner', () => {
  async function crowned() {
    const experiment = await finishedExperiment()
    await crownExperimentCandidate(experiment.id, experiment.threadIds[1]!)
    return experiment
  }

  it.each<[string, typeof faults, boolean]>([
    [
      'the response is lost and the experiment changes meanwhile',
      { gitMergeToSource: [loseAnswer], replace: [overtake, pass, overtake] },
      true,
    ],
    ['the worktrees cannot be removed', { removeExperimentWorktrees: [loseRequest] }, false],
    ['an agent cannot be stopped', { closeThread: [loseRequest] }, false],
    ['the removal of the worktrees cannot be recorded', { replace: [pass, ...thrice(loseRequest)] }, false],
  ])('succeeds even if %s', async (_name, provoked, isClean) => {
    const { id, threadIds } = await crowned()
    faults = provoked
    expect(await mergeExperimentWinner(id)).toBe(true)
    expect(repository.git('ls-files')).toBe('a.txt\nfrom-2.txt\n')
    expect([said('danger'), said('warning') === '']).toEqual(['', isClean])
    expect((await onHost()).experiments[id]).toMatchObject({
      status: 'decided',
      winnerThreadId: threadIds[1],
    })

    expect(await retryExperimentCleanup(id)).toBe(true)
    expect(branches()).toEqual([])
    expect((await threadsOnHost()).filter(({ done, worktreePath }) => done && !worktreePath)).toHaveLength(3)
  })

  it('asks before the cleanup deletes work that was done after the merge', async () => {
    const { id, threadIds } = await crowned()
    faults.removeExperimentWorktrees = [loseRequest]
    await mergeExperimentWinner(id)
    patchThreads([threadIds[1]!], { lastTurnEndedAt: new Date().toISOString() })
    const cleaned = retryExperimentCleanup(id)
    await vi.waitFor(() => useAskedQuestion.getState().asked!.answer(false))
    expect([await cleaned, branches().length]).toEqual([false, 3])
  })

  it('keeps the worktree of a candidate that another device has written to during the merge', async () => {
    const { id, threadIds, worktrees } = await crowned()
    const { snapshotSeq: seq, snapshotEpoch: epoch } = await host.client.get<{
      snapshotSeq: number
      snapshotEpoch: string
    }>('/api/snapshot')
    noteOwnHostSeen({ seq, epoch })
    onTestFinished(() => noteOwnHostSeen({ epoch: undefined }))
    const writeMeanwhile: Fault = async (send) => {
      await host.client.post(`/api/threads/${threadIds[0]}/command`, {
        kind: 'start',
        projectId: project.id,
        agentKind: PRACTICE_AGENT_KIND,
        config: { model: 'quick' },
        prompt: script({ say: 'Done.' }),
      })
      return send()
    }
    faults.gitMergeToSource = [writeMeanwhile]
    expect(await mergeExperimentWinner(id)).toBe(true)
    expect(worktrees.map(({ path }) => existsSync(path))).toEqual([true, false, false])
    expect(said('warning')).toContain('Somebody has written there')
  })

  it('keeps the worktrees until the decision is saved, and finishes on the next attempt', async () => {
    const { id } = await crowned()
    faults.replace = thrice(loseRequest)
    await mergeExperimentWinner(id)
    expect([said('danger'), branches().length]).toEqual(['', 3])
    expect(await mergeExperimentWinner(id)).toBe(true)
    expect(repository.git('log', '--format=%s')).toBe(`${getExperimentById(id)!.title}\nfirst\n`)
  })

  it('reports that the winner has changed nothing', async () => {
    const { id, worktrees } = await crowned()
    for (const worktree of worktrees) worktree.git('clean', '--force', '--quiet')
    // The agent has cloned another repository into its worktree, only to read it. That isn't a change.
    worktrees[1]!.git('clone', '--quiet', '.', 'library')
    // A file that the agent has staged and deleted again.
    worktrees[1]!.write({ 'tried.txt': 'work\n' })
    worktrees[1]!.git('add', 'tried.txt')
    rmSync(join(worktrees[1]!.path, 'tried.txt'))
    expect(await mergeExperimentWinner(id)).toBe(true)
    expect(toast.info).toHaveBeenCalledWith(expect.stringMatching(/nothing to merge/))
    const decided = getExperimentById(id)!
    expect(decided.mergedCommit).toBe(decided.baseCommit)
  })

  it('shows the message of a failed hook, and runs the hook only once', async () => {
    const { id } = await crowned()
    repository.write({ 'b.txt': 'mine\n' })
    repository.git('add', '--all')
    repository.git('commit', '--message=mine')
    const runs = join(scratch.path, 'runs')
    const hook = join(repository.path, '.git/hooks/pre-merge-commit')
    writeFileSync(hook, `#!/bin/sh\necho run >> '${runs}'\necho "no ticket"\nexit 1\n`, { mode: 0o755 })
    expect(await mergeExperimentWinner(id)).toBe(false)
    expect([said('danger'), readFileSync(runs, 'utf8')]).toEqual([
      'The pre-merge-commit hook failed. no ticket',
      'run\n',
    ])
  })

  it("reports a conflict with the base branch, and keeps the candidates' work", async () => {
    const { id, worktrees, threadIds } = await crowned()
    repository.write({ 'from-2.txt': 'mine\n' })
    repository.git('add', '--all')
    repository.git('commit', '--message=mine')
    expect(await Promise.all([mergeExperimentWinner(id), createExperimentPr(id, threadIds[1]!)])).toEqual([
      false,
      false,
    ])
    expect([said('danger'), said('warning')]).toEqual([
      expect.stringMatching(/conflicts with main.* merge main into its own branch/),
      expect.stringMatching(/is still running/),
    ])
    expect(worktrees.map((worktree, index) => worktree.read(`from-${index + 1}.txt`))).toEqual(
      Array(3).fill('work\n'),
    )
    worktrees[1]!.git('merge', '--strategy-option=ours', 'main')
    expect([await mergeExperimentWinner(id), repository.read('from-2.txt')]).toEqual([true, 'work\n'])
  })
})

describe('a judge', () => {
  const judge = { agentKind: 'opencode' }
  beforeEach(async () => {
    const says = JSON.stringify({ winner: 3, rationale: 'Simplest.', assessments: [] })
    installStandInAgent({ bin: scratch.path }, 'opencode', { models: { large: 'Large' }, says })
    const { windows } = await host.client.call<{ windows: AgentStatus[] }>('refreshAgentStatuses', {
      wslDistros: [],
    })
    useAgentDiscoveryStore.setState({ agentStatuses: windows })
  })

  it("chooses a winner that can't be merged while it has changes that the judge hasn't seen", async () => {
    const { id, worktrees } = await finishedExperiment()
    truncateSync(join(worktrees[2]!.path, 'from-3.txt'), 21 * 1024 * 1024)
    expect(await judgeExperiment(id, judge)).toBe(true)
    worktrees[2]!.write({ 'late.txt': 'unseen\n' })
    expect(await mergeExperimentWinner(id)).toBe(false)
    expect(worktrees[2]!.git('log', '--format=%s')).toBe('first\n')
    rmSync(join(worktrees[2]!.path, 'late.txt'))
    expect([await mergeExperimentWinner(id), said('danger'), said('warning')]).toEqual([
      true,
      '',
      expect.stringMatching(/^The candidates have changed.*$/),
    ])
    expect(repository.read('from-3.txt')).toMatch(/^work\n/)
  })

  it("doesn't need to decide again after the winner has merged the base branch", async () => {
    const { id, worktrees } = await finishedExperiment()
    await judgeExperiment(id, judge)
    const winner = worktrees[2]!
    repository.write({ 'from-3.txt': 'ours\n', 'news.txt': '1\n2\n3\n' })
    repository.git('add', '--all')
    repository.git('commit', '--quiet', '--message=news')
    expect(await mergeExperimentWinner(id)).toBe(false)
    expect(() => winner.git('merge', '--quiet', 'main')).toThrow()
    winner.write({ 'from-3.txt': 'both\n' })
    winner.git('commit', '--quiet', '--all', '--no-edit')
    const { baseCommit } = getExperimentById(id)!
    const count = { projectLocation: winner.location, baseRef: baseCommit }
    expect(await host.callAsWindow('getExperimentCandidateStats', count)).toMatchObject({ files: 1 })
    expect([await mergeExperimentWinner(id), said('warning')]).toEqual([true, ''])
    expect([repository.read('from-3.txt'), repository.read('news.txt')]).toEqual(['both\n', '1\n2\n3\n'])
  })

  it("doesn't compare a candidate that was stopped before it had finished", async () => {
    const id = (await launchExperiment({
      ...request(2),
      candidates: request(2).candidates.map((one) => ({ ...one, agentKind: PRACTICE_AGENT_KIND })),
    }))!
    const { threadId } = getExperimentById(id)!.candidates[0]!
    const thread = () => threadsOnHost().then((rows) => rows.find((row) => row.id === threadId)!)
    await host.client.post(`/api/threads/${threadId}/command`, {
      kind: 'start',
      projectId: project.id,
      agentKind: PRACTICE_AGENT_KIND,
      config: { model: 'quick' },
      prompt: script({ ask: 'Wait?' }),
    })
    await expect.poll(async () => (await thread()).status).toBe('needs_approval')
    await host.client.post(`/api/threads/${threadId}/interrupt`, {})
    await expect.poll(async () => (await thread()).wasCutShort).toBe(true)
    expect(await judgeExperiment(id, judge)).toBe(false)
    expect(said('danger')).toContain('at least two candidates that have finished')
  })

  it('lets the user confirm a winner that has changed since it was judged', async () => {
    const { id, worktrees } = await finishedExperiment()
    await judgeExperiment(id, judge)
    worktrees[2]!.write({ 'late.txt': 'seen\n' })
    expect(await mergeExperimentWinner(id)).toBe(false)
    vi.mocked(toast.warning).mock.lastCall![1]!.actionProps!.onPress!()
    await vi.waitFor(async () => expect((await onHost()).experiments[id]!.crown!.source).toBe('user'))
    expect(await mergeExperimentWinner(id)).toBe(true)
    expect(repository.read('late.txt')).toBe('seen\n')
  })

  it('can be cancelled without an error message', async () => {
    const { id } = await finishedExperiment()
    const cancel: Fault = (send) => {
      const judged = send()
      cancelExperimentJudge(id)
      return judged
    }
    faults.judgeExperimentSnapshot = [cancel]
    expect(await judgeExperiment(id, judge)).toBe(false)
    expect([said('danger'), getExperimentById(id)!.crown]).toEqual(['', undefined])
  })
})

it.skipIf(!hasGh)('creates only one pull request for an experiment if the response is lost', async () => {
  const forge = await startForge({ folder: scratch.path, bin: scratch.path })
  onTestFinished(() => void forge.close())
  forge.signIn()
  scratch.git('init', '--bare', 'remote.git')
  const shop = forge.serve('shop', `${scratch.path}/remote.git`)
  repository.git('remote', 'add', 'origin', 'https://github.com/team/shop.git')
  repository.git('config', `url.${scratch.path}/remote.git.insteadOf`, 'https://github.com/team/shop.git')
  repository.git('push', '--quiet', 'origin', 'main')
  const { id, threadIds } = await finishedExperiment()
  // No agent is available to write the pull request's description.
  useAgentDiscoveryStore.setState({ agentStatuses: [] })
  faults.ghCreatePr = [loseAnswer]
  expect(await Promise.all([createExperimentPr(id, threadIds[0]!), discardExperiment(id)])).toEqual([
    true,
    false,
  ])
  expect(shop.pullRequests).toMatchObject([{ title: 'Wait... fix login', body: '', base: 'main' }])
  expect(shop.git('show', `${shop.pullRequests[0]!.head}:from-1.txt`)).toBe('work\n')
  expect(
    (await threadsOnHost()).filter(({ groupId, worktreePath }) => worktreePath && !groupId),
  ).toHaveLength(3)
})

it("doesn't discard a worktree that is on another branch or has another owner", async () => {
  const { id, worktrees } = await finishedExperiment()
  const { worktreeBranch, worktreeOwnerToken } = getExperimentById(id)!.candidates[1]!
  worktrees[0]!.git('switch', '--create', 'mine')
  repository.git('config', `branch.${worktreeBranch}.quorvane-owner`, 'somebody')
  expect(await discardExperiment(id)).toBe(false)
  expect(worktrees.map(({ path }) => existsSync(path))).toEqual([true, true, false])
  expect((await onHost()).experiments[id]!.candidates.map((one) => one.worktreeState)).toEqual([
    'owned',
    'owned',
    'removed',
  ])

  // The host itself also checks which experiment owns a worktree.
  const candidates = [{ threadId: 'any', branch: worktreeBranch, ownerToken: worktreeOwnerToken }]
  await host.callAsWindow('removeExperimentWorktrees', { projectLocation: project.location, candidates })
  expect(worktrees[1]!.read('from-2.txt')).toBe('work\n')
})

it('keeps a worktree that a forked thread uses, even if only the host knows that thread', async () => {
  const { id, worktrees, threadIds } = await finishedExperiment()
  const threadId = threadIds[2]!
  const projectLocation = { ...project.location, path: worktrees[2]!.path }
  await host.callAsWindow('createFileCheckpoint', { threadId, checkpointItemId: 'first', projectLocation })
  const thread = { projectId: project.id, agentKind: 'none', config: { model: 'm' } }
  const add = (title: string, place: object) =>
    host.client.post(`/api/threads/${title}/command`, { ...thread, kind: 'create', title, ...place })
  await add('fork', { worktreePath: worktrees[0]!.path })
  await add('side', { worktreePath: worktrees[2]!.path, parentThreadId: threadIds[2] })
  const mine = useAppStore
    .getState()
    .createThread({ ...thread, title: 'Mine', worktreePath: worktrees[1]!.path })
  // This thread works in the winner's worktree. Its unfinished changes must not be merged with the winner's.
  patchThreads([mine.id], { status: 'working' })
  await crownExperimentCandidate(id, threadIds[1]!)
  expect([await mergeExperimentWinner(id), said('warning')]).toEqual([
    false,
    expect.stringMatching(/^“Mine”/),
  ])
  patchThreads([mine.id], { status: 'idle' })
  expect(await discardExperiment(id)).toBe(false)
  expect(worktrees.map(({ path }) => existsSync(path))).toEqual([true, true, false])
  expect(said('warning')).toMatch(/“Mine” is working in/)
  // The thread now works in the project's own folder. Checkpoints of its former worktree must not remain,
  // because reverting to one would change files in the project's folder.
  expect(await host.callAsWindow('listFileCheckpoints', { threadId })).toMatchObject({ checkpoints: [] })

  // Simulate checkpoints of the worktree, as earlier versions left them behind. The host must remove them at
  // its next start.
  const keep = (checkpointItemId: string) =>
    host.callAsWindow('createFileCheckpoint', {
      threadId,
      checkpointItemId,
      projectLocation: project.location,
    })
  await keep('of the worktree')
  await storeExperimentTitle(id, 'Ended')
  await keep('later')
  await host.restart()
  await vi.waitFor(async () =>
    expect(await host.callAsWindow('listFileCheckpoints', { threadId })).toMatchObject({
      checkpoints: [{ checkpointItemId: 'later' }],
    }),
  )
})
