/*
 * Renders the list view in a browser with a stubbed host, and checks that the note about recent
 * pull requests stays visible when a search leaves no results.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testProject } from '../../../state/app/testStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { PullRequestsView } from './PullRequestsView.tsx'

const summary = {
  pr: {
    number: 7,
    title: 'Round totals',
    url: '',
    state: 'open',
    baseBranch: 'main',
    updatedAt: '2026-01-01',
  },
  headBranch: 'round',
  repository: 'team/shop',
  additions: 1,
  deletions: 0,
  reviewRequested: false,
}
// Keeps the module's other exports and replaces only `callHost`. Vitest hoists this call above the
// imports, which works because `summary` is read only once `callHost` runs.
vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  callHost: async () => ({ pullRequests: [summary], hasMore: true }),
}))

it('if no pull request matches the search, says that only recent ones are listed', async () => {
  useAppStore.setState({ projects: [testProject('shop')] })
  await render(<PullRequestsView />)
  const note = page.getByText('Only the most recently updated pull requests of each project are listed.')
  await expect.element(page.getByText('Round totals')).toBeVisible()
  await expect.element(note).toBeVisible()
  // The text occurs in neither the title, the branch nor the repository of the one listed pull
  // request.
  await page.getByRole('searchbox').fill('fonts')
  await expect.element(page.getByText('No matching pull requests.')).toBeVisible()
  await expect.element(note).toBeVisible()
})
