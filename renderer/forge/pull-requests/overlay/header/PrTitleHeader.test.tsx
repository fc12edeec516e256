import { useEffect } from 'react'
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AskedConfirmation } from '../../../../frame/controls/AskedConfirmation.tsx'
import { PrOverlayScopeProvider } from '../../scope/usePrOverlayScope.ts'
import { PrOverlayNavigationProvider, usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrTitleHeader } from './PrTitleHeader.tsx'

/** As the phone's menu does. */
function Editing() {
  const { setTitleEditing } = usePrOverlayNavigation()
  useEffect(() => setTitleEditing(true), [setTitleEditing])
  return <PrTitleHeader />
}

it('asks on a phone before a new title goes with its sheet', async () => {
  await page.viewport(390, 800)
  onTestFinished(() => page.viewport(1280, 800))
  await render(
    <PrOverlayScopeProvider value={{ cacheKey: 'shop#8', actions: {} } as never}>
      <PrOverlayNavigationProvider resetKey="shop#8">
        <Editing />
      </PrOverlayNavigationProvider>
      <AskedConfirmation />
    </PrOverlayScopeProvider>,
  )
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Bake rye')
  await userEvent.keyboard('{Escape}')
  const question = page.getByRole('alertdialog')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(title).toHaveValue('Bake rye')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(title).not.toBeInTheDocument()
})
