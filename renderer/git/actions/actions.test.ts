import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { useAgentDiscoveryStore } from '../../agents/statuses/useAgentDiscoveryStore.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hostUnreachableError, OUTCOME_UNKNOWN, RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { commitGenCandidates } from '../agents/commitGen.ts'
import { toastMergeFailure } from '../gitErrors.ts'
import { toggleStaged } from '../list/fileActions.tsx'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import { getTargetStatus, patchTargetStatus, type Review, setTargetStatus } from '../reviewTarget.ts'
import { testChange, testStatus } from '../testStatus.ts'
import {
  DEFAULT_GIT_REVIEW_PANEL_STATE,
  getGitReviewPanelState,
  newPullRequestForm,
  useGitReviewActionStore,
} from '../useGitReviewActionStore.ts'
import { commit, recoverCommitOutcome, generateMessage, fillMergeMessage, writersOf } from './commit.ts'
import { createPullRequest } from './createPullRequest.ts'
import { queuePrMergeBaseSync } from './mergeBaseSync.ts'
import { abortMerge, mergeIntoSource, pullSourceBranch } from './merges.ts'
import { patchPanel } from './runPanelAction.ts'
import { stopWriting } from './stopWriting.ts'
import { switchBranch } from './switchBranch.ts'
import { runSyncAction } from './sync.ts'
import { notifyLostActions } from './whileWriting.ts'

vi.mock('../../runtime/bridge.ts', { spy: true })
vi.mock('../../state/git/status/refreshProjectGitStatus.ts')
const danger = vi.spyOn(toast, 'danger')

const project = testProject('p1')
const review: Review = {
  project,
  projectLocation: project.location,
  storeKey: '/w',
  isWorktree: true,
  worktreePath: '/w',
  worktreeBranch: 'fix',
  onRefresh: () => undefined,
}
const panel = () => getGitReviewPanelState(review.storeKey)
const called = () => vi.mocked(callHost).mock.calls.map(([name]) => name)
/** The host calls without the status reads that follow every action. */
const changes = () => vi.mocked(callHost).mock.calls.filter(([name]) => name !== 'getGitStatus')
const changed = () => changes().map(([name]) => name)
const WRITE = 'generateCommitMessage'
const capabilities = { models: [{ id: 'm', label: 'm' }], supportsOneShot: true }
const writer = { kind: 'writer', label: 'Writer', installed: true, capabilities } as unknown as AgentStatus
const shipAll = () => commit(review, { pushAfter: true })

function hostAnswers(answer: (name: string) => unknown): void {
  vi.mocked(callHost).mockImplementation(async (...[name]) => answer(name) as never)
}

function hostRefuses(refused: string): void {
  const refusals = [refused, 'getGitStatus']
  hostAnswers((name) => (refusals.includes(name) ? Promise.reject(new Error('Refused.')) : {}))
}

beforeEach(() => {
  vi.clearAllMocks()
  hostAnswers(() => ({}))
  useAgentDiscoveryStore.setState({ agentStatuses: [] })
  useGitReviewActionStore.setState({ panels: {} })
  useGitStatusStore.setState({ worktreeStatuses: {} })
  setTargetStatus(review, testStatus({ unstaged: [testChange('a.ts')] }))
  patchPanel(review, { commitMessage: 'Mend it' })
})

it.each([
  ['gitCommit', shipAll, 'Mend it', 1],
  ['gitPush', shipAll, '', 0],
  ['gitSync', () => runSyncAction(review, 'sync'), 'Mend it', 1],
  [
    'gitMergeToSource',
    () => mergeIntoSource(review, 'main', { onMerged: () => expect.unreachable() }),
    'Mend it',
    1,
  ],
  ['gitPullFromSource', () => pullSourceBranch(review, 'main'), 'Mend it', 1],
  ['gitAbortMerge', () => abortMerge(review), 'Mend it', 1],
])(
  'shows an error if %s fails, unlocks the panel and reloads the status',
  async (refused, act, commitMessage, filesLeft) => {
    hostRefuses(refused)
    await act()
    expect(danger).toHaveBeenCalledOnce()
    expect(panel()).toEqual({ ...DEFAULT_GIT_REVIEW_PANEL_STATE, commitMessage })
    expect(getTargetStatus(review)?.unstaged).toHaveLength(filesLeft)
    expect(called().includes('getGitStatus') || vi.mocked(refreshProjectGitStatus).mock.lastCall).toBeTruthy()
  },
)

it.each([
  [
    'yes, if it has unpushed commits',
    { ahead: 2, behind: 1 },
    { description: "main hasn't been pushed yet." },
  ],
  ['no, if a hook has pushed it', { ahead: 0 }, {}],
  ['no, if it has no remote', { tracking: '', hasRemote: false }, {}],
  ['no, if it was pushed, but tracks no remote branch', { tracking: '', isPushedElsewhere: true }, {}],
  [
    'yes, if it is no longer checked out',
    { branch: 'next' },
    { description: "main hasn't been pushed yet." },
  ],
  ['no, if it is no longer checked out, but was pushed by a hook', { branch: 'next' }, {}, 'b'],
])(
  "after a merge, says that the branch hasn't been pushed yet: %s",
  async (_name, status, told, pushed = 'a') => {
    const success = vi.spyOn(toast, 'success')
    const main = testStatus({ branch: 'main', ...status })
    const branches = [
      { name: 'main', commit: 'b' },
      { name: 'fix', commit: 'b', isRemote: true },
      { name: 'main', commit: pushed, isRemote: true },
    ]
    hostAnswers((name) => (name === 'getGitStatus' ? main : { merged: true, branches }))
    await mergeIntoSource(review, 'main')
    await vi.waitFor(() => expect(success).toHaveBeenCalledOnce())
    const [text, { description } = {}] = success.mock.lastCall!
    expect([text, { ...(description && { description }) }]).toEqual(['Merged fix into main.', told])
  },
)

it("lists files with conflicts that the review doesn't show because they are outside the project", async () => {
  let conflictFiles = ['a.ts']
  hostAnswers((name) =>
    name === 'gitPullFromSource' ? { merged: false, conflicting: true, error: 'No.', conflictFiles } : {},
  )
  await pullSourceBranch(review, 'main')
  expect(danger).not.toHaveBeenCalled()
  conflictFiles = ['../lib/a.ts']
  await pullSourceBranch(review, 'main')
  expect(danger).toHaveBeenCalledWith('No.', { description: 'Conflicts:\n../lib/a.ts' })
})

it('blocks other Git actions while a commit is made and pushed', async () => {
  hostAnswers(() => Promise.all([runSyncAction(review, 'pull'), mergeIntoSource(review, 'main')]))
  await Promise.all([shipAll(), shipAll()])
  expect(changed()).toEqual(['gitCommit', 'gitPush'])
})

it('switches to another branch only once the commit is made', async () => {
  useAppStore.setState({ projects: [project] })
  const main = { ...review, storeKey: project.id, isWorktree: false }
  patchPanel(main, { commitMessage: 'Mend it' })
  setTargetStatus(main, testStatus())
  let switched: Promise<boolean> | undefined
  hostAnswers((name) => {
    if (name === 'gitCommit') switched = switchBranch(project.id, 'next', false)
    return name === 'getGitStatus' ? testStatus() : {}
  })
  await commit(main, { pushAfter: true })
  await switched
  expect(changed()).toEqual(['gitCommit', 'gitPush', 'gitSwitchBranch'])
})

it('commits nothing if there is no message and no agent can write one', async () => {
  hostAnswers((name) => (name === 'getGitStatus' ? testStatus({ unstaged: [testChange('a.ts')] }) : {}))
  patchPanel(review, { commitMessage: ' \n' })
  await shipAll()
  expect(changed()).toEqual([])
  expect(danger).toHaveBeenCalledWith('Commit message is required', undefined)
  patchPanel(review, { commitMessage: 'Mend it' })
  const close = vi.spyOn(toast, 'close')
  await shipAll()
  expect(close).toHaveBeenCalledWith(danger.mock.results[0]!.value)
})

it('offers only local models to describe changes in a folder where a thread uses a local model', () => {
  const local = { ...writer, kind: 'local', hasLocalModel: true }
  useAgentDiscoveryStore.setState({ agentStatuses: [writer, local] })
  const threads = [
    testThread('t1', { projectId: project.id, agentKind: 'local' }),
    testThread('t2', { projectId: project.id, agentKind: 'writer', worktreePath: '/w' }),
  ]
  useAppStore.setState({ threads })
  const writers = (worktreePath?: string) => {
    const found = writersOf({ project, projectLocation: project.location, worktreePath })
    return commitGenCandidates(found.agentStatuses, found.provider, found)
  }
  expect(writers()).toEqual([local])
  expect(writers('/w')).toEqual([writer, local])
  useAppStore.setState({ threads: [] })
})

it.each([
  ['and commits what the message describes', '', [WRITE, 'gitCommit'], { contents: 'a:b' }],
  ['even if the host has an older version', '', [WRITE, 'gitCommit'], {}],
  ['even if no message is written', WRITE, [WRITE], {}],
  ['even if the commit is refused', 'gitCommit', [WRITE, 'gitCommit'], {}],
])('stages nothing while an agent writes the commit message, %s', async (_name, refused, calls, contents) => {
  useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
  patchPanel(review, { commitMessage: '' })
  hostAnswers((name) =>
    name === refused
      ? Promise.reject(new Error('Tired'))
      : { ...testStatus(), message: 'Written', ...contents, statuses: {} },
  )
  await commit(review, { pushAfter: false })
  expect(changed()).toEqual(calls)
  const [written, committed] = changes().map(([, payload]) => payload)
  expect(written).toMatchObject({ isForCommit: true, contentsOf: { shown: ['a.ts'] } })
  const { projectLocation } = review
  const requestId: unknown = expect.any(String)
  if (calls.length > 1)
    expect(committed).toEqual({
      projectLocation,
      requestId,
      message: 'Written',
      addAll: true,
      shown: ['a.ts'],
      // The files may change while the agent writes, as long as the recorded contents are committed.
      asSeen: { branch: 'main', ...(!('contents' in contents) && { revisions: { 'a.ts': 'a.ts 1' } }) },
      ...contents,
    })
})

it('the user can restore a commit message that an agent has replaced', async () => {
  useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
  hostAnswers((name) => (name === WRITE ? { message: 'Bake' } : {}))
  const info = vi.spyOn(toast, 'info')
  await generateMessage(review)
  await generateMessage(review)
  expect([panel().commitMessage, info.mock.calls.length]).toEqual(['Bake', 1])
  info.mock.lastCall![1]!.actionProps!.onPress!()
  expect(panel().commitMessage).toBe('Mend it')
})

it('stops offering to restore the previous commit message once the new one is committed', async () => {
  useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
  hostAnswers((name) => (name === WRITE ? { message: 'Bake' } : {}))
  const close = vi.spyOn(toast, 'close')
  await generateMessage(review)
  const offer = vi.mocked(toast.info).mock.results.at(-1)!.value
  patchPanel(review, { commitMessage: 'Bake bread' })
  expect(close).not.toHaveBeenCalledWith(offer)
  await shipAll()
  expect(close).toHaveBeenCalledWith(offer)
})

it.each([
  ['pushed', '', 'Pushed “SHOP-7 Bake”', 'Open commit'],
  ['created, although the push was refused', 'gitPush', 'Committed “SHOP-7 Bake”', 'Copy commit ID'],
])('shows the commit message that an agent wrote once the commit is %s', async (_, refused, told, way) => {
  useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
  const remoteInfo = { url: 'https://github.com/o/r', platform: 'github', owner: 'o', repo: 'r' }
  const status = testStatus({ remoteInfo, unstaged: [testChange('a.ts')] })
  setTargetStatus(review, status)
  patchPanel(review, { commitMessage: '' })
  const success = vi.spyOn(toast, 'success')
  hostAnswers((name) => {
    if (name === refused) throw new Error('The remote has moved on.')
    // Simulate a hook that adds the key of an issue to the message.
    if (name === 'gitCommit') return { commit: { sha: 'abc', subject: 'SHOP-7 Bake' } }
    return name === WRITE ? { message: 'Bake' } : name === 'getGitStatus' ? status : {}
  })
  await shipAll()
  expect(success.mock.calls).toMatchObject([[told, { actionProps: { children: way } }]])
  success.mock.lastCall![1]!.actionProps!.onPress!()
  if (!refused) expect(callHost).toHaveBeenLastCalledWith('openExternal', 'https://github.com/o/r/commit/abc')
})

it.each([
  ['commit', WRITE, () => commit(review, { pushAfter: false })],
  [
    'pull request',
    'generatePrSummary',
    () =>
      createPullRequest(review, { prKey: '/w', branch: 'fix', sourceBranch: 'main', defaultTarget: 'main' }),
  ],
])(
  'offers to stop an agent that takes long to write the text of a %s, which is then not created',
  async (_name, write, create) => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    useAgentDiscoveryStore.setState({ agentStatuses: [writer, { ...writer, kind: 'other' }] })
    patchPanel(review, { commitMessage: '' })
    hostAnswers((name) => (name === write ? new Promise(() => undefined) : { ...testStatus(), statuses: {} }))
    const created = create()
    await vi.advanceTimersByTimeAsync(9999)
    expect(panel().offersToStop).toBe(false)
    await vi.advanceTimersByTimeAsync(1)
    expect(panel().offersToStop).toBe(true)
    stopWriting(review)
    await created
    expect(changed()).toEqual([write, 'cancelWriting'])
    const [asked, cancelled] = changes().map(([, payload]) => payload)
    expect(asked).toMatchObject({ requestId: (cancelled as { requestId: string }).requestId })
    expect(danger).not.toHaveBeenCalled()
    expect(panel()).toEqual(DEFAULT_GIT_REVIEW_PANEL_STATE)
  },
)

it("lets an agent write the title of a pull request, but keeps the user's description", async () => {
  useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
  const wanted = { prKey: '/w', branch: 'fix', sourceBranch: 'main', defaultTarget: 'main' }
  const form = newPullRequestForm(review, wanted)
  patchPanel(form, { prBody: 'Mine', prTargetBranch: 'next' })
  // This form belongs to another branch, which was checked out before.
  patchPanel(newPullRequestForm(review, { branch: 'old' }), { prTitle: 'Old', prTargetBranch: 'release' })
  hostAnswers(() => ({ number: 7, title: 'Theirs', description: 'Theirs' }))
  await createPullRequest(review, wanted)
  const request = { title: 'Theirs', body: 'Mine', baseBranch: 'next' }
  expect(callHost).toHaveBeenCalledWith('ghCreatePr', expect.objectContaining(request))
  expect(getGitReviewPanelState(form.storeKey)).toMatchObject({
    prTitle: '',
    prBody: '',
    prTargetBranch: null,
  })
})

it.each([
  ['commit', () => commit(review, { pushAfter: false }), /^Nothing was committed/],
  [
    'pull request',
    () =>
      createPullRequest(review, { prKey: '/w', branch: 'fix', sourceBranch: 'main', defaultTarget: 'main' }),
    /^No pull request was created/,
  ],
])(
  "reports a %s that wasn't created because the page was reloaded while its text was written",
  async (_name, act, told) => {
    const warning = vi.spyOn(toast, 'warning').mockReturnValue('')
    useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
    patchPanel(review, { commitMessage: '' })
    let write = (_text: object) => {}
    hostAnswers((name) => (name.startsWith('generate') ? new Promise((resolve) => (write = resolve)) : {}))
    const done = act()
    await vi.waitFor(() => expect(called().at(-1)).toMatch(/^generate/))
    // The page that started the action is still open, so the action isn't lost.
    notifyLostActions()
    expect(warning).not.toHaveBeenCalled()
    const { panels } = useGitReviewActionStore.getState()
    write({ message: 'Mend it', title: 'Mend it', description: '' })
    await done
    notifyLostActions()
    expect(warning).not.toHaveBeenCalled()

    const kept = Object.entries(panels).map(([key, held]) => [key, { ...held, actionPhase: null }] as const)
    useGitReviewActionStore.setState({ panels: Object.fromEntries(kept) })
    notifyLostActions()
    notifyLostActions()
    expect(warning.mock.calls).toEqual([[expect.stringMatching(told), expect.anything()]])
    warning.mockRestore()
  },
)

it.each([
  ['warns if it lacks the typed title and text', 'Mend the ovens', 'Mine', 'Theirs', 1],
  ['warns if it lacks the typed text', '', 'Mine', 'Theirs', 1],
  ["doesn't warn if it has the typed title", 'Mend the ovens', 'Mine', 'Mend the ovens', 0],
  ["doesn't warn if the user has typed nothing", '', '', 'Theirs', 0],
])('if the pull request already exists, %s', async (_name, prTitle, prBody, title, warnings) => {
  const warning = vi.spyOn(toast, 'warning').mockReturnValue('')
  const wanted = { prKey: '/w', branch: 'fix', sourceBranch: 'main', defaultTarget: 'main' }
  const form = newPullRequestForm(review, wanted)
  patchPanel(form, { prTitle, prBody })
  hostAnswers(() => ({ number: 7, title }))
  await createPullRequest(review, wanted)
  expect(warning).toHaveBeenCalledTimes(warnings)
  expect(getGitReviewPanelState(form.storeKey)).toMatchObject({ prTitle: '', prBody: '' })
  warning.mockRestore()
})

it.each<[string, Partial<GitStatusEntry>, boolean, string[]]>([
  ['all changes', {}, true, ['a.ts']],
  [
    'only staged changes, if there are any',
    { staged: [testChange('b.ts', { staged: true, oldPath: 'c.ts' })] },
    false,
    ['c.ts', 'b.ts'],
  ],
  ['only the merge while a merge is in progress', { mergeInProgress: true }, false, ['a.ts']],
  [
    'no new files while a rebase has conflicts',
    {
      mergeInProgress: true,
      unfinishedCommand: 'rebase',
      conflictFiles: [testChange('b.ts')],
      unstaged: [testChange('a.ts'), testChange('notes.txt', { status: '?' })],
    },
    true,
    ['a.ts', 'b.ts'],
  ],
])('commits %s', async (_name, status, addAll, shown) => {
  patchTargetStatus(review, status)
  await commit(review, { pushAfter: false })
  const { projectLocation } = review
  const revisions = Object.fromEntries(
    shown.filter((path) => path !== 'c.ts').map((path) => [path, `${path} 1`]),
  )
  const asSeen = { branch: 'main', revisions }
  // After the commit, only the local status is read, which doesn't need the network.
  expect(vi.mocked(callHost).mock.calls).toEqual([
    [
      'gitCommit',
      { projectLocation, message: 'Mend it', addAll, shown, asSeen, requestId: expect.any(String) as string },
    ],
    ['getGitStatus', { projectLocation }],
  ])
  expect(refreshProjectGitStatus).not.toHaveBeenCalled()
})

it('clears the commit message after a step of a rebase is committed', async () => {
  const waiting = Object.assign(new Error('The next one waits.'), { code: 'sequence_stopped' })
  hostAnswers((name) => (name === 'gitCommit' ? Promise.reject(waiting) : {}))
  await shipAll()
  expect(panel().commitMessage).toBe('')
  expect(changed()).toEqual(['gitCommit'])
})

it.each<[string, Partial<GitStatusEntry>, unknown[]]>([
  ['pushes a new branch and sets its upstream branch', { tracking: '' }, [{ setUpstream: true }]],
  ['pushes to the upstream branch', {}, [{ setUpstream: false }]],
  [
    'pushes a branch that tracks another one under its own name',
    { branch: 'fix' },
    [{ remote: 'origin', branch: 'fix', setUpstream: true, asSeen: { branch: 'fix' } }],
  ],
  ['pushes nothing if there is no remote', { tracking: '', hasRemote: false }, []],
])('after a commit, %s', async (_name, status, pushes) => {
  patchTargetStatus(review, status)
  await shipAll()
  expect(
    changes()
      .slice(1)
      .map(([, payload]) => payload),
  ).toMatchObject(pushes)
})

it('after the last step of a rebase, pushes the branch that Git checks out again', async () => {
  patchTargetStatus(review, { mergeInProgress: true, unfinishedCommand: 'rebase', branch: '', tracking: '' })
  await shipAll()
  const [committed, pushed] = changes()
  expect(committed).toMatchObject(['gitCommit', { asSeen: { branch: '' } }])
  expect(pushed?.[0]).toBe('gitPush')
  // The host would refuse the push if the client named another branch than the one that is checked out.
  expect(pushed?.[1]).not.toHaveProperty('asSeen')
})

it("pushes a worktree's branch under its own name, not to the branch that it pulls from", async () => {
  patchTargetStatus(review, { branch: 'fix', ahead: 1, behind: 1 })
  await runSyncAction(review, 'sync')
  expect(changes()).toMatchObject([
    ['gitPull', {}],
    ['gitPush', { branch: 'fix' }],
  ])
})

it("doesn't publish a worktree's branch that was only behind", async () => {
  patchTargetStatus(review, { branch: 'review', tracking: 'ada/patch', behind: 1 })
  await runSyncAction(review, 'sync')
  expect(changed()).toEqual(['gitPull'])
})

it('shows nothing left to push after a sync, even before the status is reloaded', async () => {
  patchTargetStatus(review, { ahead: 3 })
  hostRefuses('getGitStatus')
  await runSyncAction(review, 'sync')
  expect(getTargetStatus(review)).toMatchObject({ ahead: 0, behind: 0 })
})

it('restores stashed changes once the merge is committed', async () => {
  patchTargetStatus(review, { mergeInProgress: true })
  patchPanel(review, { pullStashCommit: 'abc' })
  await shipAll()
  expect(callHost).toHaveBeenCalledWith('gitCommit', expect.objectContaining({ reapplyStashCommit: 'abc' }))
  expect(panel().pullStashCommit).toBeNull()
})

it('stops offering to abort a merge once it is committed, even before the status is reloaded', async () => {
  patchTargetStatus(review, { mergeInProgress: true })
  let answer = (_status: GitStatusEntry): void => undefined
  const reread = new Promise<GitStatusEntry>((resolve) => (answer = resolve))
  hostAnswers((name) => (name === 'getGitStatus' ? reread : {}))
  await commit(review, { pushAfter: false })
  expect(getTargetStatus(review)?.mergeInProgress).toBe(false)
  answer(testStatus())
  await vi.waitFor(() => expect(getTargetStatus(review)?.mergeInProgress).toBeUndefined())
})

it("fills in Git's merge message only if the user hasn't written one", () => {
  fillMergeMessage(review, 'Merge a')
  expect(panel().commitMessage).toBe('Mend it')
  patchPanel(review, { commitMessage: '' })
  fillMergeMessage(review, 'Merge b')
  expect(panel().commitMessage).toBe('Merge b')
  fillMergeMessage(review, null)
  expect(panel().commitMessage).toBe('')
})

it.each([
  ['created', () => ({ made: {} }), '', ['info', /not pushed/], 1],
  [
    'refused',
    () => Promise.reject(new Error('The hook has failed.')),
    'Written',
    ['danger', /hook failed/],
    1,
  ],
  // A git hook may continue after the host was killed, and still complete the commit. So while the commit is
  // missing, the app asks for it again.
  ['not created yet', () => ({ isMissing: true }), 'Written', undefined, 2],
] as const)('finds out after a reload what became of a commit: %s', async (_, outcome, left, told, asks) => {
  const info = vi.spyOn(toast, 'info')
  useAgentDiscoveryStore.setState({ agentStatuses: [writer] })
  patchPanel(review, { commitMessage: '' })
  const ahead = testStatus({ ahead: 1, unstaged: [testChange('a.ts')] })
  hostAnswers((name) => {
    if (name === WRITE) return { message: 'Written' }
    if (name === 'gitCommit') return new Promise(() => undefined)
    return name === 'gitCommitOutcome' ? outcome() : name === 'getGitStatus' ? ahead : {}
  })
  void shipAll()
  await vi.waitFor(() => expect(changed()).toContain('gitCommit'))
  patchPanel(review, { actionPhase: null, isCommitting: false }) // As after a reload.
  vi.mocked(callHost).mockClear()
  const followed = recoverCommitOutcome(review)
  expect(panel()).toMatchObject({ actionPhase: 'committing', isCommitting: true })
  await followed
  await recoverCommitOutcome(review)
  expect(changed()).toEqual(Array.from({ length: asks }, () => 'gitCommitOutcome'))
  expect(panel()).toMatchObject({ actionPhase: null, commitMessage: left })
  const toasts = [
    ...info.mock.calls.map(([text]) => ['info', text]),
    ...danger.mock.calls.map(([text]) => ['danger', text]),
  ]
  expect(toasts).toEqual(told ? [[told[0], expect.stringMatching(told[1])]] : [])
})

it('continues with the push if only the answer to the commit was lost', async () => {
  hostAnswers((name) => {
    if (name === 'gitCommit') throw new RemoteRequestError('The line broke.', 504, OUTCOME_UNKNOWN)
    return name === 'gitCommitOutcome' ? { made: {} } : testStatus()
  })
  await shipAll()
  expect(changed()).toEqual(['gitCommit', 'gitCommitOutcome', 'gitPush'])
  expect([panel().commitMessage, danger.mock.calls]).toEqual(['', []])
})

it('reports a repeated commit as done if the first attempt had created it', async () => {
  let isMade = false
  hostAnswers((name) => {
    if (name === 'gitCommitOutcome') return isMade ? { made: {} } : { isMissing: true }
    if (name !== 'gitCommit') return testStatus({ ahead: 1 })
    if (!isMade) throw hostUnreachableError()
    throw new RemoteRequestError('There is nothing to commit.', 409, 'nothing_to_commit')
  })
  await shipAll()
  expect(panel().commitMessage).toBe('Mend it')
  const [, first] = changes()[0]!
  isMade = true
  await shipAll()
  expect(panel()).toMatchObject({ commitMessage: '', sentCommit: null })
  expect(changes().at(-1)).toEqual([
    'gitCommitOutcome',
    expect.objectContaining({ requestId: (first as { requestId: string }).requestId }),
  ])
})

it.each([
  ['gitCommit', () => commit(review, { pushAfter: false })],
  ['gitStage', () => toggleStaged(review, testChange('a.ts'))],
])('closes the error of %s about conflicts once a file with conflicts is edited', async (refused, act) => {
  const conflict = { ...testChange('a.ts'), status: 'U' as const, revision: '1' }
  const merging = testStatus({ mergeInProgress: true, conflictFiles: [conflict] })
  setTargetStatus(review, merging)
  hostAnswers((name) => {
    if (name !== refused) return merging
    throw Object.assign(new Error('Some files have conflicts.'), { code: 'open_conflicts' })
  })
  const close = vi.spyOn(toast, 'close')
  await act()
  const told = danger.mock.results.at(-1)!.value
  // The refused command has reopened another conflict, which the user had marked as resolved. The error must
  // stay open then.
  setTargetStatus(review, { ...merging, conflictFiles: [{ ...conflict }, { ...conflict, path: 'b.ts' }] })
  expect(close).not.toHaveBeenCalledWith(told)
  setTargetStatus(review, { ...merging, conflictFiles: [{ ...conflict, revision: '2' }] })
  expect(close).toHaveBeenCalledWith(told)
})

it.each([
  ['aborted', () => abortMerge(review)],
  ['committed', shipAll],
])('closes the message about conflicts once the merge is %s', async (end, act) => {
  danger.mockReturnValueOnce(end)
  toastMergeFailure('Resolve the conflicts to finish.', undefined)
  const close = vi.spyOn(toast, 'close')
  await act()
  expect(close).toHaveBeenCalledWith(end)
})

it('after a merge is aborted, keeps showing the command that restores stashed changes', async () => {
  hostAnswers(() => ({ stashPreserved: true, keptStash: '4c64' }))
  const warning = vi.spyOn(toast, 'warning')
  await abortMerge(review)
  expect(warning).toHaveBeenCalledWith(expect.stringContaining('git stash apply 4c64'), { timeout: 0 })
})

it('names the files whose changes remain in the stash after a merge is aborted', async () => {
  hostAnswers(() => ({ stashPreserved: true, keptStash: '4c64', leftInStash: ['rye.ts', 'oats.ts'] }))
  const warning = vi.spyOn(toast, 'warning')
  await abortMerge(review)
  expect(warning).toHaveBeenCalledWith(expect.stringMatching(/these files.*git stash apply 4c64/), {
    description: 'rye.ts\noats.ts',
    timeout: 0,
  })
})

it("shows a file as unstaged again if the host can't be reached", async () => {
  hostAnswers(() => Promise.reject(new Error('Offline.')))
  const staging = toggleStaged(review, testChange('a.ts'))
  expect(getTargetStatus(review)?.staged).toHaveLength(1)
  await staging
  expect(getTargetStatus(review)?.staged).toEqual([])
})

it('reloads the status only once more if that is requested several times during a reload', async () => {
  hostAnswers(() => testStatus({ ahead: called().length }))
  await Promise.all([1, 2, 3, 4].map(() => rereadGitStatus(review)))
  expect(getTargetStatus(review)?.ahead).toBe(2)
})

it('pulls the base branch once for each merged pull request, one after another', async () => {
  useAppStore.setState({ projects: [project] })
  hostAnswers(() => testStatus())
  const sync = (number: number) => queuePrMergeBaseSync(project.id, { number, baseBranch: 'main' })
  await Promise.all([sync(1), sync(2), sync(1)])
  const oneSync = ['getGitStatus', 'gitPull', 'getGitStatus']
  expect(called()).toEqual([...oneSync, ...oneSync])
})
