import type { ReactElement } from 'react'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { resolveWorktreeRoot } from '../../../contracts/settings/resolveWorktreeRoot.ts'
import { useAskedQuestion } from '../../../frame/controls/askToConfirm.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { seenNow } from '../../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { quickDraftId } from '../../../state/drafts/draftIdsOfProject.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { draftChoices, setDraftChoices } from '../../submissions/draftChoices.ts'
import { deleteThreadWithWorktree, requestThreadDeletion } from '../removal/deleteThreadWithWorktree.ts'
import { useDeleteDialogStore } from '../removal/useDeleteDialogStore.ts'
import { hostGone, startFakeHost, startOwningHost, stopFakeHosts, threadOf } from '../testActions.ts'
import { deleteWorktreeWithThreads } from './deleteWorktreeWithThreads.ts'
import { deleteWorktreeGroup } from './deleteWorktreeGroup.ts'
import { forgetWorktreeState } from './forgetWorktreeState.ts'
import { removeProjectWorktree } from './removeProjectWorktree.ts'
import type { LossSearch } from './worktreeLosses.tsx'
import { cancelWorktreeOperations, queueWorktreeOperation } from './worktreeOperations.ts'
import { runWorktreeSetupShell } from './worktreeSetup.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

const windows: ProjectLocation = { kind: 'windows', path: 'C:\\work\\app\\' }
const wsl: ProjectLocation = { kind: 'wsl', distro: 'U', linuxPath: '/home/me/app', uncPath: '' }
const global = { worktreeStorageMode: 'global', worktreeBasePath: ' /wt ', wslWorktreeBasePath: '' } as const

it.each([
  ['inside a Windows project', { mode: 'project-relative' }, windows, 'C:\\work\\app\\.quorvane\\worktrees'],
  ['inside a Linux project', { mode: 'project-relative' }, wsl, '/home/me/app/.quorvane/worktrees'],
  ['in the folder that the user has chosen for all projects', undefined, windows, '/wt'],
  ['in the folder that the project specifies', { mode: 'global', basePath: '/own' }, windows, '/own'],
  ["in the host's default folder", undefined, wsl, undefined],
])('creates new worktrees %s', (_name, worktreeLocation, location, root) => {
  expect(resolveWorktreeRoot(global, worktreeLocation, location).root).toBe(root)
})

it('runs worktree setups one after another, and skips those of removed worktrees', async () => {
  const log: string[] = []
  const run = (name: string) => async () => {
    log.push(`${name} begins`)
    await Promise.resolve()
    log.push(`${name} ends`)
    throw new Error('A failed setup holds up nobody.')
  }
  const done = ['a', 'b', 'c'].map((name) => queueWorktreeOperation(name, run(name)))
  cancelWorktreeOperations('b')
  await Promise.all(done)
  expect(log).toEqual(['a begins', 'a ends', 'c begins', 'c ends'])
})

describe('removing a worktree', () => {
  const project = testProject('p1')
  /** Throws as the host of a desktop window does: its errors have a code, but no special class. */
  const refuse = (code: string, message: string) => () => {
    throw Object.assign(new Error(message), { code })
  }
  const forgetPullRequests = () => useGitStatusStore.setState({ prData: {} })
  afterEach(() => {
    stopFakeHosts()
    forgetPullRequests()
    useDeleteDialogStore.getState().closeDialog()
  })

  it.each([
    [
      'was already gone, deletes its branch',
      { gitRemoveWorktree: refuse('not_found', 'Worktree not found: /wt') },
      undefined,
      true,
      false,
    ],
    // The removal clears the pull request from the store, so the merge must be noted before that.
    [
      'was merged by its pull request, deletes its branch by force',
      { gitRemoveWorktree: forgetPullRequests },
      'merged',
      true,
      true,
    ],
    ['has an open pull request, deletes its branch only if git finds it merged', {}, 'open', true, false],
    [
      'has commits that exist nowhere else, asks before deleting its branch',
      { gitDeleteBranch: refuse('branch_not_merged', 'The branch "login" is not fully merged') },
      'open',
      false,
      false,
    ],
    [
      'has work that could not be copied, keeps its branch',
      { gitRemoveWorktree: refuse('copy_failed', 'git-lfs: not found') },
      undefined,
      false,
      undefined,
    ],
  ])('if the worktree %s', async (_name, functions, pullRequest, isGone, force) => {
    const host = startFakeHost({
      gitRemoveWorktree: () => undefined,
      gitDeleteBranch: () => undefined,
      gitListBranches: () => ({ branches: [] }),
      ...functions,
    })
    useAppStore.setState({ projects: [project] })
    useGitStatusStore.setState({
      prData: pullRequest ? { '/wt': { state: pullRequest, headSha: 'c' } as never } : {},
      branches: { p1: { branches: [{ name: 'login', commit: 'c' }] } as never },
    })
    expect(await removeProjectWorktree(project, '/wt', { branchHint: 'login' })).toBe(isGone)
    expect(host.called('gitDeleteBranch').map((call) => call.force)).toEqual(
      force === undefined ? [] : [force],
    )
    const asksUser = useDeleteDialogStore.getState().dialog?.kind === 'branch-unmerged'
    expect(asksUser).toBe('gitDeleteBranch' in functions)
  })

  it('shows why its branch could not be deleted', async () => {
    const danger = vi.spyOn(toast, 'danger')
    startFakeHost({
      gitRemoveWorktree: () => undefined,
      gitDeleteBranch: refuse('git_failed', 'The branch is locked'),
    })
    expect(await removeProjectWorktree(project, '/wt', { branchHint: 'login' })).toBe(false)
    expect(danger).toHaveBeenCalledWith('The branch is locked', expect.anything())
    danger.mockRestore()
  })
})

it('removes a worktree that has no threads', async () => {
  useAppStore.setState({ projects: [testProject('p1')] })
  startOwningHost()
  const host = startFakeHost({ gitRemoveWorktree: () => undefined, gitListBranches: () => [] })
  deleteWorktreeGroup('p1', '/wt', [], seenNow())
  await vi.waitFor(() => expect(host.called('gitRemoveWorktree')).toMatchObject([{ path: '/wt' }]))
  stopFakeHosts()
})

it('deleting a worktree stops only agents that were working when the user was asked', async () => {
  const { commands } = startOwningHost()
  const inWorktree = (id: string, status: 'working' | 'idle') =>
    testThread(id, { projectId: 'p1', worktreePath: '/wt', status })
  const threads = [inWorktree('a', 'working'), inWorktree('b', 'idle')]
  useAppStore.setState({ projects: [testProject('p1')], threads })
  const deleted = deleteWorktreeWithThreads('p1', '/wt', seenNow())
  useAppStore.setState({ threads: [threads[0]!, inWorktree('b', 'working')] })
  useAskedQuestion.getState().asked?.answer(true)
  await deleted
  await vi.waitFor(() => expect(commands).toHaveLength(1))
  expect(commands[0]).toMatchObject({ threadIds: ['host-a', 'host-b'], unlessOthersWork: ['host-a'] })
  stopFakeHosts()
})

const holding = (kind: string, path: string) => ({ repositories: [], onlyHere: [{ kind, paths: [path] }] })

const damagedIndex = () => {
  throw new RemoteRequestError('The index of /cake is damaged.', 422, 'git_failed')
}

it.each([
  ['uncommitted files', { gitListOwnWorkInside: () => holding('changes', 'src/cake') }],
  ['other repositories inside', { gitListOwnWorkInside: () => holding('repositories', 'clones/cake') }],
  [
    'uncommitted files on an older host',
    {
      gitListOwnWorkInside: () => ({ repositories: [] }),
      getGitStatus: () => ({ staged: [], unstaged: [{ path: 'src/cake' }] }),
    },
  ],
  ['a git index that the host cannot read', { gitListOwnWorkInside: damagedIndex }],
])('asks before it deletes a worktree with %s', async (_name, functions) => {
  const { commands } = startOwningHost()
  startFakeHost(functions)
  useAppStore.setState({
    projects: [testProject('p1')],
    threads: [testThread('a', { worktreePath: '/wt' })],
  })
  for (const isAgreed of [false, true]) {
    deleteThreadWithWorktree('a', '/wt', 'p1')
    // The thread is hidden at once, because the host may take a while to find uncommitted work.
    expect(threadOf('a')).toMatchObject({ archived: true })
    await vi.waitFor(() => expect(useAskedQuestion.getState().asked).toBeTruthy())
    const { props } = useAskedQuestion.getState().asked!.question.body as ReactElement<{
      children: [ReactElement<{ search: LossSearch }>]
    }>
    expect(JSON.stringify(await props.children[0].props.search.found)).toMatch('/cake')
    expect(commands).toHaveLength(0)
    useAskedQuestion.getState().asked?.answer(isAgreed)
    if (!isAgreed) await vi.waitFor(() => expect(threadOf('a')).toMatchObject({ archived: false }))
  }
  await vi.waitFor(() => expect(commands).toMatchObject([{ kind: 'delete-worktree-group' }]))
  stopFakeHosts()
})

it('asks about uncommitted files unless the dialog for deleting the thread has shown them', async () => {
  const { commands } = startOwningHost()
  startFakeHost({ gitListOwnWorkInside: () => holding('changes', 'src/cake') })
  useAppStore.setState({ projects: [testProject('p1')], threads: [testThread('a', { worktreePath: '/wt' })] })
  for (const wasShown of [false, true]) {
    requestThreadDeletion('a', '/wt', 'p1', { anchorPosition: { x: 0, y: 0 } })
    const dialog = useDeleteDialogStore.getState().dialog
    const lossSearch = (dialog?.kind === 'single-thread' && dialog.lossSearch) || undefined
    if (wasShown) lossSearch?.noteShown()
    deleteThreadWithWorktree('a', '/wt', 'p1', lossSearch)
    if (wasShown) break
    await vi.waitFor(() => expect(useAskedQuestion.getState().asked).toBeTruthy())
    useAskedQuestion.getState().asked?.answer(false)
    await vi.waitFor(() => expect(threadOf('a')).toMatchObject({ archived: false }))
  }
  await vi.waitFor(() => expect(commands).toMatchObject([{ kind: 'delete-worktree-group' }]))
  expect(useAskedQuestion.getState().asked).toBeNull()
  stopFakeHosts()
})

it("keeps a worktree if the host can't check what would be lost", async () => {
  const { commands } = startOwningHost()
  startFakeHost({ gitListOwnWorkInside: hostGone })
  useAppStore.setState({ projects: [testProject('p1')], threads: [testThread('a', { worktreePath: '/wt' })] })
  deleteThreadWithWorktree('a', '/wt', 'p1')
  await vi.waitFor(() => expect(threadOf('a')).toMatchObject({ archived: false }))
  expect(commands).toHaveLength(0)
  stopFakeHosts()
})

it("keeps a worktree's threads if the user cancels the deletion", async () => {
  const threads = [testThread('a', { worktreePath: '/wt' })]
  useAppStore.setState({ projects: [testProject('p1')], threads })
  const beforeDeletion = vi.fn()
  const deleted = deleteWorktreeWithThreads('p1', '/wt', seenNow(), beforeDeletion)
  useAskedQuestion.getState().asked?.answer(false)
  await deleted
  expect(beforeDeletion).not.toHaveBeenCalled()
  expect(useAppStore.getState().threads).toEqual(threads)
})

it('drafts forget the choice of a worktree that was removed, also in the quick composer', () => {
  const drafts = ['p1', quickDraftId('p1')]
  for (const id of drafts)
    setDraftChoices(id, { worktree: { isWorktree: true, worktreePath: '/wt' }, movesChanges: true })
  forgetWorktreeState('p1', '/wt', undefined)
  expect(drafts.map(draftChoices)).toEqual([{ movesChanges: true }, { movesChanges: true }])
})

describe('the setup of a worktree', () => {
  const project = testProject('p1', { scripts: { setupScript: 'npm ci', actions: [] } })
  afterEach(stopFakeHosts)

  /** Simulates an open terminal panel that shows another folder than the new worktree. */
  function showTerminals() {
    const panel = { isOpen: true, openWorktreePanel: vi.fn() }
    useShellTabStore.setState(panel)
    return panel
  }

  it.each([
    ['shows its terminal if the user has enabled that', true],
    ['does not show its terminal if the user has disabled that', false],
  ])('%s', async (_name, isWanted) => {
    useSharedSettingsStore.setState({ autoShowTerminalPanel: isWanted })
    const panel = showTerminals()
    const setup = runWorktreeSetupShell(project, '/wt', 'npm ci')
    await vi.waitFor(() => expect(useShellTabStore.getState().tabs).toHaveLength(1))
    useShellTabStore.getState().removeTabs(() => true)
    await setup
    expect(panel.openWorktreePanel).toHaveBeenCalledTimes(isWanted ? 1 : 0)
  })

  it.each([
    ['the user declines to trust the files', 409, 'folder_not_trusted'],
    ['it is unknown whether the user trusts the files', 0, 'network'],
  ])("isn't run if %s", async (_why, status, code) => {
    startFakeHost({
      requireTrustedFolder() {
        throw new RemoteRequestError('Refused.', status, code)
      },
    })
    useShellTabStore.setState({ addTab: () => expect.unreachable() })
    await runWorktreeSetupShell(project, '/wt', 'npm ci')
    useShellTabStore.setState(useShellTabStore.getInitialState(), true)
  })
})
