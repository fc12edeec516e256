/*
 * Runs the effect in a real browser and reads the pending focus request from the app store. No
 * message box is rendered for the requested threads, so a request stays pending until the effect
 * cancels it.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { letFieldsKeepFocus } from './letFieldsKeepFocus.ts'

it("doesn't focus a message box that appears late if the user has moved to another field", async () => {
  onTestFinished(letFieldsKeepFocus())
  await render(
    <>
      <input aria-label="Search threads" />
      <button type="button">Show browser</button>
      <input aria-label="Address" />
      <div data-quorvane-composer="">
        <textarea aria-label="Message" />
      </div>
    </>,
  )
  const { requestComposerFocus } = useAppStore.getState()
  const wanted = () => useAppStore.getState().pendingComposerFocusThreadId
  await page.getByRole('textbox', { name: 'Search threads' }).click()
  requestComposerFocus('late')
  // A button isn't a text field, and the message box lies inside a composer, so neither this click
  // nor the next may cancel the request.
  await page.getByRole('button').click()
  await page.getByRole('textbox', { name: 'Message' }).click()
  expect(wanted()).toBe('late')
  await page.getByRole('textbox', { name: 'Address' }).click()
  expect(wanted()).toBeNull()
})

it('stops waiting for a missing message box if the user keeps typing elsewhere', async () => {
  onTestFinished(letFieldsKeepFocus())
  await render(
    <div data-quorvane-composer="">
      <textarea aria-label="Message" />
    </div>,
  )
  const { requestComposerFocus } = useAppStore.getState()
  const wanted = () => useAppStore.getState().pendingComposerFocusThreadId
  await page.getByRole('textbox').click()
  // With the clock fixed at 1000, typing takes no time, so it stays within HABIT_MS of the
  // request.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000)
  onTestFinished(() => clock.mockRestore())
  requestComposerFocus('lost')
  await userEvent.keyboard('out of habit')
  expect(wanted()).toBe('lost')
  // Now 3000 - 1000 = 2000 ms have passed, more than HABIT_MS, so only the kind of key still
  // matters: Shift types no text.
  clock.mockReturnValue(3000)
  await userEvent.keyboard('{Shift}')
  expect(wanted()).toBe('lost')
  await userEvent.keyboard('and on')
  expect(wanted()).toBeNull()
})
