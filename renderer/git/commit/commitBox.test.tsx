/*
 * Checks in a browser that the commit box and the row for a new pull request don't both report the
 * same progress. Both are rendered for one review and read the panel state that is patched
 * beforehand under its store key.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { testProject } from '../../state/app/testStore.ts'
import { patchPanel } from '../actions/runPanelAction.ts'
import { reviewFacts } from '../panel/reviewFacts.ts'
import { CreatePullRequestRow } from '../pullRequest/CreatePullRequestRow.tsx'
import { CommitBox } from './CommitBox.tsx'

const project = testProject('shop')
const review = {
  project,
  projectLocation: project.location,
  storeKey: 'shop',
  isWorktree: false,
  onRefresh: () => {},
}
const wanted = { prKey: 'shop', branch: 'rye', sourceBranch: 'main', defaultTarget: 'main' }

// The cases vary the changes and the tracking branch, because these decide which form CommitBox
// takes.
it.each([
  ['with more changes to commit', 'origin/rye', [{ path: 'rye.ts', status: 'M' }]],
  ['without more changes to commit', 'origin/rye', []],
  ['after the first push of a branch', '', []],
])('shows a single progress message for a new pull request, %s', async (_case, tracking, unstaged) => {
  // Both flags are set as in a commit that goes on to a pull request. Since isCommitting is true,
  // CommitBox would repeat the text if it didn't leave out this phase.
  patchPanel(review, { actionPhase: 'generating-pr-summary', isCommitting: true, isCreatingPr: true })
  const status = {
    isRepo: true,
    branch: 'rye',
    hasRemote: true,
    tracking,
    ahead: 0,
    behind: 0,
    staged: [],
    unstaged,
  } as unknown as GitStatusEntry
  const facts = reviewFacts(status, {
    source: undefined,
    pullRequest: null,
    hasForge: true,
    defaultBranch: 'main',
    isWorktree: false,
    isExperimentWorktree: false,
  })
  await render(
    <>
      <CommitBox review={review} status={status} facts={facts} newPullRequest={wanted} />
      <CreatePullRequestRow review={review} status={status} wanted={wanted} />
    </>,
  )
  // Exactly one, so the test also fails if neither component shows the progress.
  expect(page.getByText('Writing the summary…').elements()).toHaveLength(1)
})
