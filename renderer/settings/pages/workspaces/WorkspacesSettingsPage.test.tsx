/*
 * Renders the page with three workspaces and one project, and reads the question asked before a
 * removal.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { WorkspacesSettingsPage } from './WorkspacesSettingsPage.tsx'

it('before removing a workspace, says where its projects will move, unless it has none', async () => {
  const workspaces = ['Shop', 'Sea', 'Attic'].map((name) => ({
    id: name,
    name,
    createdAt: 0,
    icon: 'briefcase',
  }))
  // Both stores are filled before rendering, because the page reads its workspaces and projects
  // from them.
  useSharedSettingsStore.setState({ workspaces } as never)
  useAppStore.setState({
    projects: [
      { id: 'tides', name: 'tides', workspaceId: 'Sea', location: { kind: 'posix', path: '/tides' } },
    ],
  } as never)
  await render(<WorkspacesSettingsPage />)
  const question = page.getByRole('alertdialog')
  // Sea holds the project tides, so the text names a target. Attic is empty, so only its name
  // stands between the title and the buttons.
  for (const [name, text] of [
    ['Sea', 'The projects of Sea will be moved to Shop.'],
    ['Attic', 'Remove workspace?AtticCancelRemove'],
  ] as const) {
    await page.getByRole('button', { name: `Remove ${name}` }).click()
    await expect.element(question).toHaveTextContent(text)
    // Cancelling keeps the workspace and closes the question before the next round.
    await question.getByRole('button', { name: 'Cancel' }).click()
  }
})
