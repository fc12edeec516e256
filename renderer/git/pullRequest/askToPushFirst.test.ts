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
const pullRequest = { headSha: 'a', number: 7, title: 'Sell cards', baseBranch: 'main' }
const ask = (place: Review) => isReadyToMerge(place, pullRequest, 'Squash and merge')
const questions = () => vi.mocked(askToConfirm).mock.calls.map(([{ title }]) => title)

it.each([
  ['everything', { headSha: 'a' }],
  ['everything, but the branch tracks the one that it was created from', { headSha: 'a', ahead: 2 }],
  ['everything, and the forge has newer commits', { headSha: 'old', behind: 1 }],
  ['everything, without an upstream branch', { headSha: 'old', tracking: '', isPushedElsewhere: true }],
])(
  'only asks for confirmation before merging a pull request if the user has pushed %s',
  async (_what, status) => {
    vi.clearAllMocks()
    setTargetStatus(review, testStatus(status))
    expect(await ask(review)).toBe(true)
    expect(questions()).toEqual(['Merge this pull request?'])
    expect(runSyncAction).not.toHaveBeenCalled()
  },
)

it.each([
  ['all but the last commit', { headSha: 'b', ahead: 1 }],
  ['another commit, without an upstream branch', { headSha: 'b', tracking: '' }],
])('asks to push before merging a pull request if the user has pushed %s', async (_what, status) => {
  vi.clearAllMocks()
  setTargetStatus(review, testStatus(status))
  expect(await ask(review)).toBe(false)
  expect(questions()).toEqual(['Push first?'])
  expect(vi.mocked(runSyncAction).mock.calls).toEqual([[review, 'push']])
})

it.each([
  ['asks about a changed file', { unstaged: [testChange('shop.ts')] }, true],
  ['asks about a staged file', { staged: [testChange('shop.ts', { status: 'A', staged: true })] }, true],
  [
    "doesn't ask about a new file in the project's own folder",
    { unstaged: [testChange('notes.txt', { status: '?' })] },
    false,
  ],
  ['asks about a new file in a worktree', { unstaged: [testChange('till.ts', { status: '?' })] }, true, true],
  [
    "doesn't ask about a repository that was cloned into a worktree",
    { unstaged: [testChange('lib', { status: '?', isRepository: true })] },
    false,
    true,
  ],
])('before merging a pull request, %s', async (_what, changes, isAbout, isWorktree = false) => {
  vi.clearAllMocks()
  const place = isWorktree ? { ...review, storeKey: '/w', isWorktree } : review
  setTargetStatus(place, testStatus({ headSha: 'a', ...changes }))
  vi.mocked(askToConfirm).mockResolvedValueOnce(false)
  expect(await ask(place)).toBe(false)
  expect(questions()).toEqual([isAbout ? 'Merge without your last changes?' : 'Merge this pull request?'])
  expect(runSyncAction).not.toHaveBeenCalled()
})
