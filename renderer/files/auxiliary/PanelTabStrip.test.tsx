import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { enterTablet } from '../../frame/testPointer.ts'
import '../../theme/theme.css'
import { PanelTabStrip } from './PanelTabStrip.tsx'

it("a tap outside the menu of tabs closes it, and doesn't open the file that was tapped", async () => {
  enterTablet()
  const open = vi.fn()
  await render(
    <div style={{ width: 120 }}>
      <PanelTabStrip
        tabs={['git', 'files', 'browser', 'notes', 'ports']}
        activeTab="files"
        onSelect={() => {}}
      />
      <button type="button" onClick={open}>
        cart.ts
      </button>
    </div>,
  )
  await page.getByRole('button', { name: 'More tabs' }).click()
  const notes = page.getByText('Notes')
  await expect.element(notes).toBeVisible()
  // An immediate second press would count as a double-click, so simulate that a second has passed.
  const now = Date.now
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 1000)
  onTestFinished(() => clock.mockRestore())
  await page.getByText('cart.ts').click({ force: true })
  await expect.element(notes).not.toBeInTheDocument()
  expect(open).not.toHaveBeenCalled()
})
