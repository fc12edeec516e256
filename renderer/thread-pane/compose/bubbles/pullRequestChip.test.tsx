/*
 * Checks in a real browser when the compact pull request chip offers its review button. Each test
 * fills the git status store by hand before rendering, then looks for the button by its accessible
 * name.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { testStatus } from '../../../git/testStatus.ts'
import { targetPrKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { PullRequestChip } from './PullRequestChip.tsx'

/**
 * The projectId must equal the key under which the tests store the git status, or the chip would
 * find no changes.
 */
const working = { id: 't1', projectId: 'bakery', status: 'working' } as Thread
/**
 * A locator searches anew at each use, so one constant serves all renders.
 */
const chip = page.getByRole('button', { name: 'Review changes' })

it("hides the project's changes in a thread whose worktree is still being created", async () => {
  // These changes make the button visible at first, which proves that its later absence comes from
  // the worktree branch.
  useGitStatusStore.setState({ statuses: { bakery: { totalInsertions: 11, totalDeletions: 6 } } as never })
  const { rerender } = await render(<PullRequestChip compact thread={working} />)
  await expect.element(chip).toBeVisible()
  // The thread may already be working while its worktree is missing, because the host may report the agent's
  // start first.
  for (const status of ['launching', 'working'] as const) {
    await rerender(<PullRequestChip compact thread={{ ...working, status, worktreeBranch: 'rye' }} />)
    await expect.element(chip).not.toBeInTheDocument()
  }
})

// The last column is the expected number of buttons. Rows two and four both have an empty tracking
// branch; only the headSha equal to the merged pull request's tells them apart.
it.each([
  ['shows the review button if there are commits to push', { ahead: 2 }, 1],
  ['shows the review button if the branch was never pushed', { tracking: '' }, 1],
  ['hides the review button if there is nothing to push', {}, 0],
  [
    'hides the review button if the branch was merged and deleted on the forge',
    { tracking: '', headSha: 'merged' },
    0,
  ],
])('on phones, %s', async (_name, fields, shown) => {
  const pullRequest = { state: 'merged', headSha: 'merged' } as PrSummary
  const prData = { [targetPrKey('bakery')]: pullRequest }
  useGitStatusStore.setState({ statuses: { bakery: testStatus(fields) }, prData })
  await render(<PullRequestChip compact thread={working} />)
  expect(chip.elements()).toHaveLength(shown)
})
