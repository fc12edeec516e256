import { expect, it, vi } from 'vitest'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { testProject } from '../../state/app/testStore.ts'
import { runSyncAction } from '../actions/sync.ts'
import { type Review, setTargetStatus } from '../reviewTarget.ts'
import { testChange, testStatus } from '../testStatus.ts'
import { isReadyToMerge } from './askToPushFirst.ts'

vi.mock('../../frame/controls/askToConfirm.ts', () => ({ askToConfirm: vi.fn(async () => true) }))
vi.mock('../actions/sync.ts', () => ({ runSyncAction: vi.fn() }))

const project = testProject('p1')
const review = { project, projectLocation: project.location, storeKey: 'p1', isWorktree: false } as Review

it.each([
  ['everything', { headSha: 'a' }, true],
  ['everything, but the branch tracks the one that it was created from', { headSha: 'a', ahead: 2 }, true],
  ['all but the last commit', { headSha: 'b', ahead: 1 }, false],
  ['another commit, without an upstream branch', { headSha: 'b', tracking: '' }, false],
  ['everything, and the forge has newer commits', { headSha: 'old', behind: 1 }, true],
  ['everything, without an upstream branch', { headSha: 'old', tracking: '', isPushedElsewhere: true }, true],
])('if the user has pushed %s, merges a pull request without asking: $2', async (_what, status, isPushed) => {
  vi.clearAllMocks()
  setTargetStatus(review, testStatus(status))
  expect(await isReadyToMerge(review, { headSha: 'a' })).toBe(isPushed)
  expect(vi.mocked(askToConfirm).mock.calls).toHaveLength(isPushed ? 0 : 1)
  expect(vi.mocked(runSyncAction).mock.calls).toEqual(isPushed ? [] : [[review, 'push']])
})

it.each([
  ['asks about a changed file', { unstaged: [testChange('shop.ts')] }, 1],
  ['asks about a staged file', { staged: [testChange('shop.ts', { status: 'A', staged: true })] }, 1],
  [
    "doesn't ask about a new file in the project's own folder",
    { unstaged: [testChange('notes.txt', { status: '?' })] },
    0,
  ],
  ['asks about a new file in a worktree', { unstaged: [testChange('till.ts', { status: '?' })] }, 1, true],
  [
    "doesn't ask about a repository that was cloned into a worktree",
    { unstaged: [testChange('lib', { status: '?', isRepository: true })] },
    0,
    true,
  ],
])('before merging a pull request, %s', async (_what, changes, questions, isWorktree = false) => {
  vi.clearAllMocks()
  const place = isWorktree ? { ...review, storeKey: '/w', isWorktree } : review
  setTargetStatus(place, testStatus({ headSha: 'a', ...changes }))
  vi.mocked(askToConfirm).mockResolvedValueOnce(false)
  expect(await isReadyToMerge(place, { headSha: 'a' })).toBe(questions === 0)
  expect(askToConfirm).toHaveBeenCalledTimes(questions)
  expect(runSyncAction).not.toHaveBeenCalled()
})
