/*
 * Renders the import page with two agents whose sessions the host couldn't list, and follows the
 * notice from its first appearance until a retry removes it. The mocked host call decides between
 * the two states by the `fresh` flag, which the page sends only when the user asks again.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ImportSettingsPage } from './ImportSettingsPage.tsx'

const windows = [
  { kind: 'claude', label: 'Claude', authState: 'missing' },
  { kind: 'codex', label: 'Codex', authState: 'authenticated' },
]
vi.mock('../../../agents/statuses/hostAgentStatuses.ts', async (load) => ({
  ...(await load<object>()),
  useHostAgentStatusLists: () => ({ windows }),
}))
vi.mock('../../../remote/clients/callHostByKey.ts', () => ({
  // Without `fresh`, both agents are reported as unlisted. With it, the same empty list is
  // complete.
  callHostByKey: async (_host: unknown, _name: string, { fresh }: { fresh?: boolean }) => ({
    sessions: [],
    facets: { agentKinds: [], folders: [] },
    truncated: false,
    unlisted: fresh ? [] : ['claude', 'codex'],
  }),
}))

it("names the agents whose sessions couldn't be listed, and can ask them again", async () => {
  await render(<ImportSettingsPage />)
  const notice = page.getByRole('status')
  await expect.element(notice).toHaveTextContent('Sign in to Claude first.')
  await expect.element(notice).toHaveTextContent("Codex · The sessions couldn't be listed.")
  // An empty list mustn't be presented as "no sessions" while some agents are still unlisted.
  const none = page.getByText('There are no sessions to import.')
  await expect.element(none).not.toBeInTheDocument()
  await notice.getByRole('button', { name: 'Try again' }).click()
  await expect.element(none).toBeVisible()
  await expect.element(notice).not.toBeInTheDocument()
})
