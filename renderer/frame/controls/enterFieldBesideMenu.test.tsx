/*
 * Checks in a real browser that a press beside an open menu reaches the text field under it. The
 * split button supplies the menu, and both of its entries share one mock, so running either would
 * fail the test.
 */
import { Check } from 'lucide-react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { SplitButton } from '../../git/commit/SplitButton.tsx'
import { enterFieldBesideMenu } from './enterFieldBesideMenu.ts'

it('a click on a field while a menu is open puts the caret there, and runs no menu item', async () => {
  onTestFinished(enterFieldBesideMenu())
  const run = vi.fn<() => void>()
  const choice = (label: string) => ({ id: label, label, icon: Check, run })
  await render(
    <>
      <textarea aria-label="Message" defaultValue={'Keep\nfor bread'} className="block h-40 w-full" />
      <SplitButton
        main={choice('Commit and push')}
        others={[choice('Commit')]}
        menuLabel="More ways"
        isDisabled={false}
      />
    </>,
  )
  const message = page.getByRole('textbox', { name: 'Message' })
  const { left, top } = message.element().getBoundingClientRect()
  await page.getByRole('button', { name: 'More ways' }).click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  // Clicks the body by position, because the field is inert while the menu is open. The point is
  // on the first line, to the right of "Keep", so the caret lands after that word.
  await userEvent.click(document.body, { position: { x: left + 200, y: top + 10 }, force: true })
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await expect.element(message).toHaveFocus()
  // Starts with a space on purpose: if the menu's button had the focus, the space would open the
  // menu again.
  await userEvent.keyboard(' a bag')
  await expect.element(message).toHaveValue('Keep a bag\nfor bread')
  expect(run).not.toHaveBeenCalled()
})
