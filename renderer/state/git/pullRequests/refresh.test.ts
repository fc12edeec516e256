/*
 * Tests how pull requests get from the forge into the git status store, and from there into
 * threads and an open review. The host bridge is a spy whose answers each test sets, while the
 * stores and the refresh code are real. Most tests use one project with one thread, whose worktree
 * `/w` is on the branch `fix`, and then check what is stored under `/w`. Fake timers drive the
 * polling intervals, so minutes pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { testStatus } from '../../../git/testStatus.ts'
import { useAppStore } from '../../app/store.ts'
import { testProject, testThread } from '../../app/testStore.ts'
import { usePanelStore } from '../../panels/usePanelStore.ts'
import { listedPrKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { forgetGitPollingState } from '../status/refreshProjectGitStatus.ts'
import { followSwitchedBranches } from './followSwitchedBranches.ts'
import { stopPendingCheckWatch, watchPendingChecks } from './pendingChecks.ts'
import { startPushRepoll } from './pushRepoll.ts'
import { readShownPullRequests } from './readShownPullRequests.ts'
import { refreshBranchPullRequest } from './refreshBranchPullRequest.ts'
import { refreshProjectPullRequests } from './refreshProjectPullRequests.ts'

// With `spy`, the module keeps its real exports but wraps them, so `callHost` can be given answers
// in each test.
vi.mock('../../../runtime/bridge.ts', { spy: true })

const project = testProject('p1')
/**
 * The key has to be the one that `shownBranches` produces for the worktree, because a repoll stops
 * if it doesn't find the branch under it.
 */
const target = { projectId: 'p1', projectLocation: project.location, prKey: '/w', branch: 'fix' }
const git = useGitStatusStore.getState
const held = () => git().prData['/w']
const readShown = () => readShownPullRequests(project, { isUrgent: true, isCurrent: () => true })

const pr = (fields: Partial<PrSummary> = {}): PrSummary => ({
  number: 7,
  state: 'open',
  isDraft: false,
  title: 'Fix',
  url: 'https://forge.test/7',
  headSha: 'a',
  baseBranch: 'main',
  isCrossRepository: false,
  updatedAt: '',
  ...fields,
})

/** Answers each poll with the result of `answer`, as the pull request of the branch `fix`. */
function forge(answer: () => PrSummary | null | Promise<PrSummary>) {
  const poll = vi.fn<typeof answer>(answer)
  vi.mocked(callHost).mockImplementation(async (...[name]) => {
    // Details are answered before `poll` is called, so the call counts in the tests cover only
    // reads of the pull request.
    if (name === 'ghGetPrDetails') return { details: { checks: [], commits: [] } } as never
    const fix = await poll()
    return { status: 'ready', prs: fix ? { fix } : {} } as never
  })
  return poll
}

beforeEach(() => {
  vi.useFakeTimers()
  const threads = [testThread('t1', { worktreePath: '/w', worktreeBranch: 'fix' })]
  useAppStore.setState({ projects: [project], threads, view: { kind: 'thread', panes: ['t1'] } })
  useGitStatusStore.setState({ ghAvailable: { p1: true }, prData: {}, githubPollingProblems: {} })
})

afterEach(() => {
  forgetGitPollingState('p1')
  // The watch timer lives in its module and would outlast the test. It was created with fake
  // timers, so it has to be cleared before the real ones return.
  stopPendingCheckWatch()
  vi.useRealTimers()
})

it("doesn't poll pull requests if the command-line tool of the forge isn't available", async () => {
  const poll = forge(pr)
  git().setGhAvailable('p1', false)
  // Covers both entry points: reading the visible pull requests, and refreshing the project's list
  // directly.
  await Promise.all([readShown(), refreshProjectPullRequests(project)])
  expect(poll).not.toHaveBeenCalled()
})

it('polls at most once a minute, and keeps data that is newer than the last poll', async () => {
  const poll = forge(() => pr({ checksStatus: 'PENDING' }))
  // Two calls at the same time must lead to a single poll.
  await Promise.all([refreshProjectPullRequests(project), refreshProjectPullRequests(project)])
  git().setPrData('/w', pr({ checksStatus: 'SUCCESS' }))
  // No time has passed, so this call must neither poll again nor put the earlier PENDING back over
  // SUCCESS.
  await refreshProjectPullRequests(project)
  expect([poll.mock.calls.length, held()?.checksStatus]).toEqual([1, 'SUCCESS'])
})

it('marks a pull request as merged when the forge no longer lists it for its branch', async () => {
  git().setPrData('/w', pr())
  const merged = { pr: pr({ state: 'merged' }), headBranch: 'fix' }
  // `prs` has no entry for the branch. The merged pull request appears only in `pullRequests`,
  // where `headBranch` links it to `fix`.
  vi.mocked(callHost).mockResolvedValue({ status: 'ready', prs: {}, pullRequests: [merged] } as never)
  await refreshProjectPullRequests(project, { isUrgent: true })
  expect(held()?.state).toBe('merged')
})

it("stores a pull request's number in its threads, and removes it once the pull request is gone", async () => {
  forge(pr)
  await readShown()
  expect(useAppStore.getState().threads[0]?.prNumber).toBe(7)
  forge(() => null)
  await readShown()
  // Null records that the branch was looked up and has no pull request, whereas undefined would
  // mean that nothing is stored.
  expect([held(), useAppStore.getState().threads[0]?.prNumber]).toEqual([null, undefined])
})

it('keeps the known pull requests while the forge refuses access', async () => {
  git().setPrData('/w', pr())
  // A blocked answer also has an empty `prs`. It must not be taken to mean that the branch has no
  // pull request.
  vi.mocked(callHost).mockResolvedValue({ status: 'blocked', prs: {}, problem: { kind: 'auth' } } as never)
  await readShown()
  expect([held()?.number, Boolean(git().githubPollingProblems.p1)]).toEqual([7, true])

  // Now the host refuses polling itself, and `pollProjectPullRequests` falls back to `ghListPrs`.
  // That result counts as ready, so number 8 replaces 7 and the stored problem is cleared.
  vi.mocked(callHost).mockImplementation(async (...[name]) => {
    if (name === 'ghListPrs') return { prs: { fix: pr({ number: 8 }) } } as never
    throw new RemoteRequestError('No', 403, 'git_procedure_not_allowed')
  })
  await readShown()
  expect([held()?.number, Boolean(git().githubPollingProblems.p1)]).toEqual([8, false])
})

it('stores the result of the later of two simultaneous reads of a pull request', async () => {
  // `setTimeout` passes its third argument to `resolve`. The old answer arrives after 10 ms and
  // the new one after 20 ms, so advancing by 20 ms settles both.
  forge(() => new Promise((resolve) => setTimeout(resolve, 10, pr({ title: 'Old' }))))
  const first = refreshBranchPullRequest(target)
  forge(() => new Promise((resolve) => setTimeout(resolve, 20, pr({ title: 'New' }))))
  const second = refreshBranchPullRequest(target)
  await vi.advanceTimersByTimeAsync(20)
  await Promise.all([first, second])
  expect(held()?.title).toBe('New')
})

it.each([
  ['is kept after a connection error', 'The network is down.', 7],
  ['is removed if it belongs to another account', t('forge.accountMismatch'), undefined],
])('the stored pull request %s', async (_case, message, number) => {
  git().setPrData('/w', pr())
  forge(() => Promise.reject(new Error(message)))
  // The poll rejects, but this call must not, or the test would fail here. The error's message
  // decides whether the stored pull request stays.
  await refreshBranchPullRequest(target)
  expect(held()?.number).toBe(number)
})

it('removes a withdrawn review, but keeps the check status if the list of pull requests has none', async () => {
  git().setPrData('/w', pr({ reviewDecision: 'CHANGES_REQUESTED', checksStatus: 'FAILURE' }))
  // This answer has neither field. A missing review decision means that there is none any more,
  // but a missing check status only means that the list didn't report it.
  forge(pr)
  await refreshProjectPullRequests(project)
  expect(held()?.reviewDecision).toBeUndefined()
  expect(held()?.checksStatus).toBe('FAILURE')
})

it('polls after a push until the checks have started and finished', async () => {
  git().setPrData('/w', pr({ checksStatus: 'FAILURE' }))
  // The repoll takes the first two, at 5 and 10 seconds, and stops at PENDING. Storing that starts
  // the 20-second watch, which takes the other two at 30 and 50 seconds.
  const states = ['FAILURE', 'PENDING', 'PENDING', 'SUCCESS']
  const poll = forge(() => pr({ checksStatus: states.shift() }))
  const stop = useGitStatusStore.subscribe(() => watchPendingChecks([project]))
  startPushRepoll(target)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(held()?.checksStatus).toBe('PENDING')
  // Far more time than needed, to show that the watch ends with SUCCESS: the count stays at 4.
  await vi.advanceTimersByTimeAsync(600_000)
  stop()
  expect([held()?.checksStatus, poll.mock.calls.length]).toEqual(['SUCCESS', 4])
})

it('stops polling after a push when the worktree switches to another branch', async () => {
  git().setPrData('/w', pr())
  const poll = forge(pr)
  startPushRepoll(target)
  // The switch comes before the first attempt at 5 seconds, so `isWorthPolling` finds `other`
  // instead of `fix` and the run ends without a request.
  useAppStore.setState({ threads: [testThread('t1', { worktreePath: '/w', worktreeBranch: 'other' })] })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(poll).not.toHaveBeenCalled()
})

it('updates a pull request opened from the list, but not an earlier one of the same branch', async () => {
  const [opened, earlier] = [7, 3].map((number) => listedPrKey('p1', 'fix', number)) as [string, string]
  git().setPrDataBatch({ [opened]: pr(), [earlier]: pr({ number: 3, state: 'closed' }) })
  forge(() => pr({ headSha: 'b' }))
  await refreshProjectPullRequests(project)
  // Only the entry with the polled number 7 takes the new head. Number 3 has the same branch but
  // must keep its data. `toMatchObject` ignores other keys in the store.
  expect(git().prData).toMatchObject({ [opened]: { headSha: 'b' }, [earlier]: { number: 3 } })
})

it('replaces the pull request of a worktree when the worktree switches to another branch', async () => {
  const on = (branch: string) => git().setWorktreeStatus('/w', testStatus({ branch }))
  git().setPrData('/w', pr({ number: 6 }))
  on('before')
  // With an empty map, no former branch is known, so nothing counts as switched and number 6
  // stays.
  const before = followSwitchedBranches(project, new Map())
  expect(held()?.number).toBe(6)

  usePanelStore.getState().setPrReviewContext({ projectId: project.id, prNumber: 6, prKey: '/w' })
  forge(pr)
  on('fix')
  const after = followSwitchedBranches(project, before)
  // `lookUp` forgets the old pull request before its first await, so it is gone as soon as the
  // call returns. The open review's copy has to be made before that.
  expect(held()).toBeUndefined()
  // An open review still shows the pull request of the previous branch.
  const { prKey } = usePanelStore.getState().prReviewContext!
  expect(git().prData[prKey!]?.number).toBe(6)
  // `followSwitchedBranches` doesn't return the promise of its lookup, so the test has to wait for
  // the result to appear.
  await vi.waitFor(() => expect(held()?.number).toBe(7))

  // During a rebase, git reports no branch for the checkout. The branch stored by the thread must not be used
  // instead.
  useAppStore.setState({ threads: [testThread('t1', { worktreePath: '/w', worktreeBranch: 'before' })] })
  on('')
  // If `before` were used as the branch, it would differ from the `fix` recorded in `after`, and
  // number 7 would be forgotten.
  followSwitchedBranches(project, after)
  expect(held()?.number).toBe(7)
})
