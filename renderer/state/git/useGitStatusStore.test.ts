/*
 * Exercises the git status store through its own actions, together with the functions that apply
 * host snapshots to it and summarize it for paired clients. The tests share the one store of the
 * module, which is put back to its first state before each of them. Small factories build complete
 * records, so a test names only the fields it depends on. Two kinds of results are checked: what
 * the maps contain after a sequence of actions, and whether an update without news leaves
 * subscribers alone.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { GitFileChange, GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { PrDetails, PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { EMPTY_GIT_STATE_SNAPSHOT, type GitStateSnapshot } from '../../contracts/wire/gitStateDelta.ts'
import { testThread } from '../app/testStore.ts'
import { applyGitStateSnapshot } from './applyGitStateSnapshot.ts'
import { branchPrKey, listedPrKey, mainBranchPrKey, prDetailsKey } from './prKeys.ts'
import { summarizeThreadFolders } from './remoteGitSummaries.ts'
import { summaryHasUnknownChanges } from './summaryGitStatus.ts'
import { useGitStatusStore } from './useGitStatusStore.ts'

const change = (path: string, fields: Partial<GitFileChange> = {}): GitFileChange => ({
  path,
  status: 'M',
  staged: false,
  insertions: 0,
  deletions: 0,
  ...fields,
})
/**
 * The totals aren't added up from the listed files. A test that passes files with line counts must
 * pass matching totals too.
 */
const status = (fields: Partial<GitStatusEntry> = {}): GitStatusEntry => ({
  detail: 'full',
  isRepo: true,
  branch: 'main',
  tracking: '',
  hasRemote: false,
  remoteInfo: null,
  ahead: 0,
  behind: 0,
  totalInsertions: 0,
  totalDeletions: 0,
  staged: [],
  unstaged: [],
  ...fields,
})
const pr = (fields: Partial<PrSummary> = {}): PrSummary => ({
  number: 7,
  state: 'open',
  isDraft: false,
  title: 'Fix it',
  url: 'https://forge/7',
  headSha: 'a',
  baseBranch: 'main',
  isCrossRepository: false,
  updatedAt: '',
  ...fields,
})

const initial = useGitStatusStore.getState()
/**
 * Reads the state anew at each call, because an update replaces the state object and a kept one
 * would go on showing the old maps.
 */
const store = () => useGitStatusStore.getState()
// `true` replaces the state instead of merging into it, so keys added by one test are gone in the
// next. The actions survive because `initial` contains them too.
beforeEach(() => useGitStatusStore.setState(initial, true))

/**
 * Counts synchronous notifications only, because the subscription ends as soon as the action
 * returns. Zustand by itself notifies for any partial object, even one with the same maps, so a
 * count of 0 also depends on the `quiet` wrapper.
 */
function countWakes(action: () => void): number {
  let wakes = 0
  const stop = useGitStatusStore.subscribe(() => (wakes += 1))
  action()
  stop()
  return wakes
}

it('keeps the line counts of a full status when a summary arrives', () => {
  const known = change('a.ts', { insertions: 3, deletions: 1 })
  store().setStatus('p1', status({ unstaged: [known], totalInsertions: 3, totalDeletions: 1 }))
  const summary = status({ detail: 'summary', unstaged: [change('a.ts'), change('new.ts', { status: '?' })] })
  expect(summaryHasUnknownChanges(store().statuses.p1, summary)).toBe(true)
  store().setStatus('p1', summary)
  // `a.ts` gets its 3 and 1 back, while `new.ts` keeps its own zeros, so the totals stay 3 and 1.
  expect(store().statuses.p1).toMatchObject({ totalInsertions: 3, totalDeletions: 1, unstaged: [known, {}] })
  // The clone has zeros for `a.ts` again. It causes no update only because the counts are filled
  // in before the comparison with the held status.
  expect(countWakes(() => store().setStatus('p1', structuredClone(summary)))).toBe(0)
})

describe('optimistic staging', () => {
  it.each([
    [
      'shows an untracked file as added',
      status({ unstaged: [change('a', { status: '?' })] }),
      [['a', 'A']],
      [],
    ],
    [
      'shows a file with a conflict as resolved',
      status({ conflictFiles: [change('a', { status: 'U' })] }),
      [['a', 'M']],
      [],
    ],
    [
      'combines the staged and unstaged changes of a file',
      status({ staged: [change('a', { staged: true })], unstaged: [change('a'), change('b')] }),
      [['a', 'M']],
      [['b', 'M']],
    ],
  ])('%s', (_name, held, staged, unstaged) => {
    const files = (changes: GitFileChange[] = []) => changes.map((each) => [each.path, each.status])
    store().setWorktreeStatus('/w', held)
    store().optimisticStageFile('/w', 'a', true)
    expect(files(store().worktreeStatuses['/w']?.staged)).toEqual(staged)
    expect(files(store().worktreeStatuses['/w']?.unstaged)).toEqual(unstaged)
  })

  it('forgets the old revision of a file that the user stages or saves, because it would block a commit', () => {
    const held = ['a', 'b', 'c'].map((path) => change(path, { revision: 'old' }))
    store().setStatus('p1', status({ unstaged: held }))
    store().optimisticStageFile('p1', 'a')
    store().noteSavedFile('p1', 'b')
    const { staged, unstaged } = store().statuses.p1!
    expect([...staged, ...unstaged].map(({ revision }) => revision)).toEqual([undefined, undefined, 'old'])
  })

  it('shows a new file as added after it was staged and unstaged', () => {
    const added = change('a', { status: '?', insertions: 2 })
    const submodule = change('lib', { hasOnlyNewFiles: true })
    store().setStatus('p1', status({ unstaged: [added, change('b'), submodule] }))
    store().optimisticStageAll('p1')
    // Arrays must have the same length here, although their objects may have more fields. The
    // submodule with only new files therefore has to stay unstaged.
    expect(store().statuses.p1).toMatchObject({
      staged: [{ path: 'a' }, { path: 'b' }],
      unstaged: [submodule],
    })
    // Unstaged files go behind those already in the list, so `lib` comes first. `a` returns as `A`
    // and not as the `?` it started with.
    store().optimisticUnstageAll('p1')
    expect(store().statuses.p1).toMatchObject({
      staged: [],
      unstaged: [{ path: 'lib' }, { path: 'a', status: 'A' }, { path: 'b' }],
    })
  })
})

describe('pull requests', () => {
  it('keep the status "merged" until the branch has another pull request', () => {
    const merged = pr({ state: 'merged' })
    store().setPrData('k', merged)
    store().setPrData('k', pr())
    // `toBe` checks for the same object: the open state of pull request 7 was ignored, not stored
    // and corrected.
    expect(store().prData.k).toBe(merged)
    store().setPrData('k', pr({ number: 8, url: 'https://forge/8' }))
    expect(store().prData.k?.number).toBe(8)
    store().setPrData('k', merged)
    store().setPrData('k', null)
    expect(store().prData.k).toBeNull()
  })

  it('replace a comment that was edited', () => {
    const comment = (id: string, body: string) => ({
      id,
      body,
      createdAt: '',
      url: '',
      author: { login: 'me' },
    })
    const details = { comments: [comment('1', 'a'), comment('2', 'b')], mergedAt: 'x' } as PrDetails
    store().setPrDetails('p1#7', details)
    store().appendPrComment('p1#7', comment('1', 'edited'))
    expect(store().prDetails['p1#7']?.comments.map(({ body }) => body)).toEqual(['b', 'edited'])
    // This read lacks `mergedAt`, so the store drops it as a whole and keeps the held details.
    store().setPrDetails('p1#7', { comments: [] as PrDetails['comments'] } as PrDetails)
    expect(store().prDetails['p1#7']?.mergedAt).toBe('x')
  })

  it('keep their review threads when only the other details are reloaded', () => {
    const details = (title: string) => ({ title, comments: [] as PrDetails['comments'] }) as PrDetails
    const reviewThreads = [{ id: 'thread' }] as PrDetails['reviewThreads']
    store().setPrDetails('p1#9', { ...details('Old'), reviewThreads })
    store().setPrDetails('p1#9', details('New'))
    expect(store().prDetails['p1#9']).toMatchObject({ title: 'New', reviewThreads })
    // An empty list is an answer and replaces the stored threads. Only a missing one keeps them.
    store().setPrDetails('p1#9', { ...details('New'), reviewThreads: [] })
    expect(store().prDetails['p1#9']?.reviewThreads).toEqual([])
  })
})

it('removes the data of a deleted worktree unless another project lists it', () => {
  const tree = (path: string) => ({ path, branch: path, commit: 'a', isMain: false })
  store().setWorktrees('p1', [tree('/gone'), tree('/shared')])
  store().setWorktrees('p2', [tree('/shared')])
  store().setWorktreeStatuses({ '/gone': status(), '/shared': status() })
  store().setPrDataBatch({ '/gone': pr(), '/shared': null })
  // Both folders leave the list of `p1`, but `p2` still lists `/shared`, so only the data of
  // `/gone` is dropped.
  store().setWorktrees('p1', [])
  expect(Object.keys(store().worktreeStatuses)).toEqual(['/shared'])
  expect(store().prData).toEqual({ '/shared': null })
})

it('keeps the pull requests of other projects when a project is removed', () => {
  const keysOf = (id: string) => [mainBranchPrKey(id), branchPrKey(id, 'fix'), listedPrKey(id, 'fix', 7)]
  // `p10` begins with `p1`, so a prefix check without the separator after the id would remove its
  // keys as well.
  const others = [...keysOf('p10'), '/other']
  store().setWorktrees('p1', [{ path: '/tree', branch: 'fix', commit: 'a', isMain: false }])
  // Merges into the state, so the worktree list stays. `forgetProject` needs it to find `/tree`, a
  // key without the project's id.
  useGitStatusStore.setState({ prData: {} })
  for (const key of [...keysOf('p1'), '/tree', ...others]) store().setPrData(key, pr())
  store().setPrDiff(prDetailsKey('p1', 7), 'diff')
  store().forgetProject('p1')
  expect(Object.keys(store().prData)).toEqual(others)
  expect(store().prDiffs).toEqual({})
})

it("applies only what has changed since the host's last snapshot", () => {
  const snapshot: GitStateSnapshot = {
    ...EMPTY_GIT_STATE_SNAPSHOT,
    revision: 1,
    projects: { a: { ref: { projectId: 'p1' }, ghAvailable: true, githubPollingProblem: { kind: 'rate' } } },
    targets: {
      a: { ref: { projectId: 'p1' }, status: status(), pullRequestKey: 'x' },
      b: {
        ref: { projectId: 'p1', worktreePath: '/w' },
        status: status({ branch: 'b' }),
        pullRequestKey: null,
      },
    },
    pullRequests: { x: { ref: { prNumber: 7 }, data: pr() } },
  }
  // Target `a` has no worktree path, so it fills the project's own status, and its key `x` leads
  // to pull request 7. Target `b` belongs to `/w`, where a null key is stored as null.
  applyGitStateSnapshot(snapshot)
  expect(store()).toMatchObject({
    statuses: { p1: { branch: 'main' } },
    worktreeStatuses: { '/w': { branch: 'b' } },
    prData: { [mainBranchPrKey('p1')]: { number: 7 }, '/w': null },
    githubPollingProblems: { p1: { kind: 'rate' } },
  })
  // The client has now read a newer status itself. The host's unchanged report must not undo that.
  store().setStatus('p1', status({ ahead: 2 }))
  expect(countWakes(() => applyGitStateSnapshot(structuredClone(snapshot), snapshot))).toBe(0)
  // The client drops the status of a worktree before removing the worktree. If that fails, the next report
  // must restore the status.
  store().clearWorktreeStatus('/w')
  applyGitStateSnapshot(structuredClone(snapshot), snapshot)
  expect(store().worktreeStatuses['/w']).toMatchObject({ branch: 'b' })
})

it("summarizes the git status of this machine's threads for paired clients", () => {
  store().setStatus('p1', status({ ahead: 1 }))
  const threads = [
    testThread('t1'),
    testThread('elsewhere', { worktreePath: '/unknown' }),
    testThread('remote', { remoteServerId: 'desk' }),
  ]
  // `elsewhere` points to a folder without a status and `remote` belongs to another machine, so
  // neither gets an entry. The file lists are left out too.
  expect(summarizeThreadFolders(threads, store())).toEqual({
    t1: { isRepo: true, branch: 'main', ahead: 1, behind: 0, totalInsertions: 0, totalDeletions: 0 },
  })
})
