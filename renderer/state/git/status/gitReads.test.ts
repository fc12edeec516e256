/*
 * Checks what the git reads ask of the host and which answers they let into the git status store.
 * Each test replaces `callHost` with its own fake host, runs a read, then looks at the store or at
 * a lookup built on it. The store is shared and isn't reset between tests, so each test sets up
 * the entries it depends on.
 */
import { expect, it, vi } from 'vitest'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { testChange, testStatus } from '../../../git/testStatus.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { parseRemoteEntityId, remoteProjectId } from '../../../runtime/values/remoteIds.ts'
import { testProject } from '../../app/testStore.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { worktreeBranchForPath } from '../../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { readMainStatus, readWorktreeSources, readWorktreeStatuses } from './gitReads.ts'

// With `spy`, the module keeps its real exports, but each test can swap the implementation of
// `callHost`.
vi.mock('../../../runtime/bridge.ts', { spy: true })

/**
 * A getter rather than a snapshot, so that each `git()` sees what the reads have stored since.
 */
const git = useGitStatusStore.getState
const quick = { project: testProject('p1'), isCurrent: () => true, isQuick: true }

it.each([
  ['project', () => readMainStatus(quick), () => git().statuses.p1],
  ['worktree', () => readWorktreeStatuses(quick, ['/w']), () => git().worktreeStatuses['/w']],
])('reads the line counts of a newly changed file in a %s only once', async (_place, read, held) => {
  const asked: string[] = []
  vi.mocked(callHost).mockImplementation(async (...[name, payload]) => {
    const { detail } = payload as { detail: 'full' | 'summary' }
    asked.push(detail)
    // Like a real summary, this one has no line counts, so 7 can only come from a full read.
    const insertions = detail === 'full' ? 7 : 0
    const status = testStatus({ detail, unstaged: [testChange('a.ts', { insertions })] })
    return (name === 'getGitStatus' ? status : { statuses: { '/w': status } }) as never
  })
  await read()
  await read()
  // The first read gets a summary listing the unknown `a.ts`, so a full read follows. By the
  // second, the file is known and the summary is enough. The 7 must survive that summary's 0.
  expect(asked).toEqual(['summary', 'full', 'summary'])
  expect(held()?.totalInsertions).toBe(7)
})

it('distinguishes worktrees with the same path on two machines', async () => {
  const projectIds = ['p1', remoteProjectId('pc', 'p1')]
  vi.mocked(callHost).mockImplementation(async (...[, payload]) => {
    const { projectLocation } = payload as { projectLocation: ProjectLocation }
    const branch = projectLocation.remoteServerId ?? 'here'
    return { statuses: { '/w': testStatus({ branch }) } } as never
  })
  for (const id of projectIds) {
    const owner = parseRemoteEntityId(id, 'project')
    // A local project has no owner, so the spread adds nothing and the fake host answers `here`.
    const location = { kind: 'posix', path: '/p', ...(owner && { remoteServerId: owner.desktopId }) } as const
    await readWorktreeStatuses({ project: { id, location }, isCurrent: () => true }, ['/w'])
    git().setWorktrees(id, [{ path: '/w', branch: 'fix', commit: 'c', isMain: false }])
  }
  // The branch comes from each machine's status, not from the listed `fix`.
  expect(projectIds.map((id) => worktreeBranchForPath(id, '/w'))).toEqual(['here', 'pc'])
  git().setWorktrees('p1', [])
  expect(projectIds.map((id) => worktreeBranchForPath(id, '/w'))).toEqual([undefined, 'pc'])
})

it('ignores a late status that was requested before the stored one', async () => {
  const answers: ((branch: string) => void)[] = []
  vi.mocked(callHost).mockImplementation(
    () =>
      new Promise((resolve) => {
        answers.push((branch) => resolve(testStatus({ branch }) as never))
      }),
  )
  const reads = [readMainStatus(quick), readMainStatus(quick)]
  // Both requests are already out, because each read calls the host before it first waits.
  // Answering the second one first makes `neap` the outdated result.
  answers[1]!('main')
  answers[0]!('neap')
  await Promise.all(reads)
  expect(git().statuses.p1?.branch).toBe('main')
})

it('compares a worktree with the target branch of its pull request', async () => {
  const branches = ['plain', 'early']
  git().setWorktrees(
    'p1',
    branches.map((branch) => ({ path: `/${branch}`, branch, commit: 'c', isMain: false })),
  )
  git().setPrData('/early', { number: 1, state: 'open', baseBranch: 'next' } as never)
  vi.mocked(callHost).mockImplementation(async (...[name, payload]) => {
    // Echoes the requested override, so `next` can only appear if the read sent the base branch of
    // the pull request.
    const { sourceBranchOverride: sourceBranch = 'main' } = payload as { sourceBranchOverride?: string }
    const answer = { sourceBranch, commitsAhead: 1, sourceAhead: 0 }
    const isBatch = name === 'gitWorktreeSourceBranchBatch'
    return (isBatch ? { results: Object.fromEntries(branches.map((one) => [one, answer])) } : answer) as never
  })
  // Two branches go out as one batch, which answers `main` for both. Only `/early` is then asked
  // again, because its base branch differs.
  await readWorktreeSources(quick, ['/plain', '/early'])
  expect(git().worktreeSourceInfo).toMatchObject({
    '/plain': { sourceBranch: 'main' },
    '/early': { sourceBranch: 'next' },
  })
})
