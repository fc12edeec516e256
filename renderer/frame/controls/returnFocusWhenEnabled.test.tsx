/*
 * Checks that keyboard users keep their place when a button disables itself while its action runs.
 * `Check` is disabled from the click until the promise of `onCheck` resolves, and the test decides
 * when that happens by calling `finish`. The same steps run in a page and in a dialog, where the
 * dialog itself may take the focus meanwhile.
 */
import { useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { keepFocusInDialogs } from './keepFocusInDialogs.ts'
import { returnFocusWhenEnabled } from './returnFocusWhenEnabled.ts'

function Check({ role, onCheck }: { role?: string; onCheck: () => Promise<void> }) {
  const [isBusy, setBusy] = useState(false)
  const check = () => {
    setBusy(true)
    void onCheck().then(() => setBusy(false))
  }
  return (
    <div role={role} tabIndex={-1}>
      <button type="button" disabled={isBusy} onClick={check}>
        Check
      </button>
      <button type="button">Remove</button>
    </div>
  )
}

it.each([
  { where: 'a page', role: undefined },
  { where: 'a dialog', role: 'dialog' },
])('returns the focus to a button in $where that was disabled while its action ran', async ({ role }) => {
  // Both functions return their own cleanup. Running it after each case keeps the listeners of the
  // first case out of the second.
  onTestFinished(keepFocusInDialogs())
  onTestFinished(returnFocusWhenEnabled())
  // Replaced at every call of `check`, so `finish` always ends the latest action.
  let finish = () => {}
  const check = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)))
  const { getByRole } = await render(<Check role={role} onCheck={check} />)
  const button = getByRole('button', { name: 'Check' })
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(button).toBeDisabled()
  finish()
  await expect.element(button).toBeEnabled()
  await expect.element(button).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(check).toHaveBeenCalledTimes(2)
  // If the user has moved on to another control, the focus stays there.
  await getByRole('button', { name: 'Remove' }).click()
  finish()
  await expect.element(button).toBeEnabled()
  await expect.element(getByRole('button', { name: 'Remove' })).toHaveFocus()
})
