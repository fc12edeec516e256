/*
 * Sends real key presses and clicks to a small form, and checks after each step whether the root
 * element carries the navigation mark.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { trackKeyboardNavigation } from './keyboardNavigation.ts'

const isNavigating = () => document.documentElement.hasAttribute('data-keyboard-navigation')

it('detects keyboard navigation, but not typing or shortcuts', async () => {
  trackKeyboardNavigation()
  await render(
    <>
      <input aria-label="Name" />
      <button type="button">Create</button>
    </>,
  )
  await page.getByRole('textbox').click()
  // ArrowDown in a plain text field counts only if it moves the focus, which it doesn't here.
  await userEvent.keyboard('ab{ArrowLeft}{ArrowDown}')
  expect(isNavigating()).toBe(false)

  await userEvent.tab()
  expect(isNavigating()).toBe(true)
  await page.getByRole('button').click()
  expect(isNavigating()).toBe(false)
  // The held Control key makes this a shortcut, so the mark stays off.
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}')
  expect(isNavigating()).toBe(false)
  await userEvent.keyboard('{ArrowDown}')
  expect(isNavigating()).toBe(true)
})
