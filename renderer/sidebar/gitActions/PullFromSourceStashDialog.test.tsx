/*
 * Checks in a real browser page that the stash dialog closes when a git hook refuses the merge,
 * although the pull has failed.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { testStatus } from '../../git/testStatus.ts'
import { useStashDialogStore } from '../../git/useStashDialogStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { PullFromSourceStashDialog } from './PullFromSourceStashDialog.tsx'

// `spy` keeps the module's real exports but lets the test replace `callHost`.
vi.mock('../../runtime/bridge.ts', { spy: true })

it('closes the dialog for stashing changes when a git hook has rejected the merge', async () => {
  vi.mocked(callHost).mockImplementation(async (...[name]) => {
    // Requests other than the pull get a git status, so only the pull fails.
    if (name !== 'gitPullFromSource') return testStatus() as never
    throw Object.assign(new Error('The commit-msg hook failed.'), { code: 'git_hook_failed' })
  })
  // The dialog renders nothing unless its project is in the store.
  useAppStore.setState({ projects: [testProject('p1')] })
  useStashDialogStore.getState().setDialog({ projectId: 'p1', worktreePath: '/w', sourceBranch: 'main' })
  await render(<PullFromSourceStashDialog />)
  await page.getByRole('button', { name: 'Stash and pull' }).click()
  // Closing happens after the rejected request has been handled, so the test polls for it.
  await expect.poll(() => useStashDialogStore.getState().dialog).toBeNull()
})
