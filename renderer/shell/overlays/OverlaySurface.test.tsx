/*
 * Checks in a real browser how `OverlaySurface` stacks its layers, reacts to `dismissAll` and
 * returns the focus. `Screens` plays the part of a store that closes an overlay when told of its
 * exit, while `Workspace` closes its overlay by its own button. Both fade for real, so most checks
 * poll or wait.
 */
import { useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { returnLostFocus } from '../effects/returnLostFocus.ts'
import { dismissAll } from './dismissAll.ts'
import { OverlaySurface } from './OverlaySurface.tsx'

/**
 * Does what `onExited` demands: it records the call and also removes the name from the open ones.
 */
function Screens({ onExited }: { onExited: (name: string) => void }) {
  const [open, setOpen] = useState(['review'])
  const close = (name: string) => {
    onExited(name)
    setOpen((names) => names.filter((other) => other !== name))
  }
  // `settings` comes first in the document but is opened second. It can be on top only if the
  // order of opening counts.
  return ['settings', 'review'].map((name) => (
    <OverlaySurface key={name} open={open.includes(name)} onExited={() => close(name)}>
      <button onClick={() => setOpen(['review', 'settings'])}>{name}</button>
    </OverlaySurface>
  ))
}

it('shows the last opened screen on top, and can dismiss all screens at once', async () => {
  const onExited = vi.fn()
  const screen = await render(<Screens onExited={onExited} />)
  await screen.getByText('review').click()
  // A covered layer is inert, so only the top one matches this selector.
  await expect
    .poll(() => document.querySelector('[data-overlay-surface]:not([inert])')?.textContent)
    .toBe('settings')
  await expect.poll(() => document.activeElement?.textContent).toBe('settings')

  dismissAll()
  // Sorted, because the order in which the two exits are reported doesn't matter here.
  await expect.poll(() => onExited.mock.calls.flat().sort()).toEqual(['review', 'settings'])
  await expect.poll(() => document.querySelector('[data-overlay-surface]')).toBeNull()
  expect(onExited).toHaveBeenCalledTimes(2)
})

function Workspace() {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <input aria-label="Message" />
      <button onClick={() => setOpen(true)}>Settings</button>
      <OverlaySurface open={isOpen}>
        <button onClick={() => setOpen(false)}>Back</button>
      </OverlaySurface>
    </>
  )
}

it('returns the focus to the message box when a screen closes that was opened by a click', async () => {
  // Started before the clicks, so that the message box can be known as the last used field when
  // the overlay opens.
  onTestFinished(returnLostFocus())
  await render(<Workspace />)
  const message = page.getByRole('textbox')
  const settings = page.getByRole('button', { name: 'Settings' })
  const back = page.getByRole('button', { name: 'Back' })

  await message.click()
  await settings.click()
  await back.click()
  await expect.element(message).toHaveFocus()
  // A layer chooses the element that gets the focus back once, when it mounts. The old layer must
  // be gone, or the next opening would reuse the message box.
  await expect.element(back).not.toBeInTheDocument()

  // Now open and close the overlay by keyboard. The focus must return to the button that opened it.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(back).toBeVisible()
  // The layer itself has the focus after opening, so one Tab reaches its first button.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(settings).toHaveFocus()
})
