/*
 * Checks in a real browser that a half-written title or description survives a switch between the
 * wide and the compact layout. The switch remounts both components, so a text kept only in their
 * own state would be lost.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { PrOverlayScopeProvider } from '../scope/usePrOverlayScope.ts'
import { PrTitleHeader } from './header/PrTitleHeader.tsx'
import { PrOverlayNavigationProvider } from './PrOverlayNavigation.tsx'
import { PrDescriptionSection } from './summary/PrDescriptionSection.tsx'

/**
 * `cacheKey` must match the key under which the test stores the details.
 */
const scope = {
  cacheKey: 'shop#7',
  draftKey: 'shop#7',
  actions: {},
  scoped: { capabilities: { edit: true } },
}
const details = { title: 'Bake rye', body: 'It is dark.', headBranch: 'rye', baseBranch: 'main' }

/** The key remounts everything when the layout changes, as the real pages do. */
function PullRequest() {
  return (
    <div key={String(useCompactLayout())}>
      <PrTitleHeader />
      <PrDescriptionSection />
    </div>
  )
}

it.each(['Title', 'Description'])(
  'keeps a half-written text when the user turns a tablet: %s',
  async (field) => {
    await page.viewport(1000, 700)
    // Restores the size for later tests, even if this one fails.
    onTestFinished(() => page.viewport(1280, 800))
    useGitStatusStore.setState({ prDetails: { 'shop#7': details as never } })
    // The providers are outside the keyed element, so they stay mounted when the layout changes.
    await render(
      <PrOverlayScopeProvider value={scope as never}>
        <PrOverlayNavigationProvider resetKey="shop#7">
          <PullRequest />
        </PrOverlayNavigationProvider>
      </PrOverlayScopeProvider>,
    )
    await page.getByRole('button', { name: `Edit ${field.toLowerCase()}` }).click()
    const box = page.getByRole('textbox', { name: field })
    await box.fill('Bake rye and')
    // Turning swaps width and height. The locator searches again on each use, so the next check
    // finds the remounted field.
    await page.viewport(700, 1000)
    await expect.element(box).toHaveValue('Bake rye and')
    await page.getByRole('button', { name: 'Cancel' }).click()
    await expect.element(box).not.toBeInTheDocument()
  },
)
