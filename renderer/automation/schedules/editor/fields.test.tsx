/*
 * Checks in a real browser that `NumberRow` tells unreadable input from an empty field.
 */
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { NumberRow } from './fields.tsx'

/**
 * Holds the text as a caller would. The '?' reported for unreadable input becomes NaN through
 * `Number`, while an empty text shows as "Unlimited".
 */
function Editor() {
  const [text, setText] = useState('')
  return (
    <>
      <NumberRow label="Iterations" value={text} min={1} max={100} onChange={setText} />
      <output>{text === '' ? 'Unlimited' : String(Number(text))}</output>
    </>
  )
}

it("treats text that isn't a number as an error, not as an empty field", async () => {
  await render(<Editor />)
  const shown = () => page.getByRole('status')
  await page.getByRole('spinbutton', { name: 'Iterations' }).click()
  await userEvent.keyboard('-')
  await expect.element(shown()).toHaveTextContent('NaN')
  await userEvent.keyboard('{Backspace}')
  await expect.element(shown()).toHaveTextContent('Unlimited')
  // The 5 must survive the invalid step, because the last Backspace removes only the minus.
  await userEvent.keyboard('5-')
  await expect.element(shown()).toHaveTextContent('NaN')
  await userEvent.keyboard('{Backspace}')
  await expect.element(shown()).toHaveTextContent('5')
})
