import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { PullRequestChip } from './PullRequestChip.tsx'

it("shows the project's changes to no thread whose worktree is still being made", async () => {
  useGitStatusStore.setState({ statuses: { bakery: { totalInsertions: 11, totalDeletions: 6 } } as never })
  const working = { id: 't1', projectId: 'bakery', status: 'working' } as Thread
  const { rerender } = await render(<PullRequestChip compact thread={working} />)
  const chip = page.getByRole('button', { name: 'Review changes' })
  await expect.element(chip).toBeVisible()
  await rerender(
    <PullRequestChip compact thread={{ ...working, status: 'launching', worktreeBranch: 'rye' }} />,
  )
  await expect.element(chip).not.toBeInTheDocument()
})
