/*
 * Checks in a real browser that closing the terminal from the toolbar leaves the user able to go
 * on typing. It combines the toolbar with the two focus effects, whose returned cleanups run when
 * the test ends.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import { returnLostFocus } from '../effects/returnLostFocus.ts'
import { writeOnAfterPress } from '../effects/writeOnAfterPress.ts'
import { WorkspaceToolbar } from './WorkspaceToolbar.tsx'

it('returns the focus to the message box after a click that closes the terminal', async () => {
  globalThis.quorvane = { platform: 'linux' }
  onTestFinished(() => {
    delete globalThis.quorvane
  })
  onTestFinished(returnLostFocus())
  onTestFinished(writeOnAfterPress())
  // Opened beforehand, so that the click below closes the panel.
  useShellTabStore.getState().openGlobalPanel()
  await render(
    <>
      <input aria-label="Message" data-writes-on />
      <WorkspaceToolbar />
    </>,
  )
  const message = page.getByRole('textbox')
  await message.click()
  await page.getByRole('button', { name: 'Terminal' }).click()
  await expect.element(message).toHaveFocus()
  // Typed without another click, so the text arrives only if the focus really returned.
  await userEvent.keyboard('Go on')
  await expect.element(message).toHaveValue('Go on')
  expect(useShellTabStore.getState().isOpen).toBe(false)
})
