/*
 * Mounts the title editor in a browser with a minimal scope and checks that an edited title isn't
 * dropped without a question. One test leaves the editor with Escape on a narrow viewport, the
 * other opens a different pull request from the list. `AskedConfirmation` is mounted beside the
 * header because the tests answer the question in its dialog.
 */
import { useEffect } from 'react'
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AskedConfirmation } from '../../../../frame/controls/AskedConfirmation.tsx'
import { testProject } from '../../../../state/app/testStore.ts'
import { usePanelStore } from '../../../../state/panels/usePanelStore.ts'
import type { PrListEntry } from '../../list/filterPullRequests.ts'
import { openPullRequestFromList } from '../../list/openPullRequestFromList.ts'
import { PrOverlayScopeProvider } from '../../scope/usePrOverlayScope.ts'
import { PrOverlayNavigationProvider, usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrTitleHeader } from './PrTitleHeader.tsx'

/** Starts editing the title from outside of the header, as the phone's menu does. */
function Editing() {
  const { setTitleEditing } = usePrOverlayNavigation()
  // Editing is switched on through the navigation state after mounting, so the header first
  // renders without its editor.
  useEffect(() => setTitleEditing(true), [setTitleEditing])
  return <PrTitleHeader />
}

/**
 * The scope holds just a cache key and empty `actions`; the cast hides the rest from the type
 * checker. A component that starts to read another nested field of the scope needs it added here.
 */
const renderEditor = () =>
  render(
    <PrOverlayScopeProvider value={{ cacheKey: 'shop#8', actions: {} } as never}>
      <PrOverlayNavigationProvider resetKey="shop#8">
        <Editing />
      </PrOverlayNavigationProvider>
      <AskedConfirmation />
    </PrOverlayScopeProvider>,
  )

it('on a phone, asks before it discards the edited title of a pull request', async () => {
  await page.viewport(390, 800)
  // Registered before rendering, so the wide viewport comes back for the next test even if this
  // one fails.
  onTestFinished(() => page.viewport(1280, 800))
  await renderEditor()
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Bake rye')
  await userEvent.keyboard('{Escape}')
  const question = page.getByRole('alertdialog')
  // This Cancel answers the question, and the draft has to survive it.
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(title).toHaveValue('Bake rye')
  // With the question gone, this is the editor's own Cancel button. It closes the editor without a
  // second question.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(title).not.toBeInTheDocument()
})

it('asks before opening another pull request while the user edits a title', async () => {
  await renderEditor()
  await page.getByRole('textbox', { name: 'Title' }).fill('Bake rye')
  const other = { project: testProject('shop'), summary: { headBranch: 'spelt', pr: { number: 9 } } }
  const shown = () => usePanelStore.getState().prReviewContext?.prNumber
  // The order matters. Cancel comes first and must leave the store without a number and the draft
  // in place, or the second round would get no question. Discard then lets number 9 through.
  for (const [answer, number] of [
    ['Cancel', undefined],
    ['Discard', 9],
  ] as const) {
    openPullRequestFromList(other as PrListEntry)
    const question = page.getByRole('alertdialog')
    await question.getByRole('button', { name: answer }).click()
    await expect.element(question).not.toBeInTheDocument()
    // Polls, because the store may change slightly later than the dialog closes.
    await expect.poll(shown).toBe(number)
  }
})
