/*
 * Checks in a real browser where typing lands after `focusAtCaret` moves the focus back to an
 * editable element.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { focusAtCaret } from './focusAtCaret.ts'

it('puts the caret at the end of a field when the focus moves there from another one', async () => {
  await render(
    <>
      <div role="textbox" aria-label="Message" contentEditable suppressContentEditableWarning>
        Add a
      </div>
      <input aria-label="Search" />
    </>,
  )
  const message = page.getByRole('textbox', { name: 'Message' })
  // This click takes the selection out of the message, so the caret has to be placed anew. At the
  // end, "n oven" completes "Add a".
  await page.getByRole('textbox', { name: 'Search' }).click()
  focusAtCaret(message.element() as HTMLElement)
  await userEvent.keyboard('n oven')
  await expect.element(message).toHaveTextContent('Add an oven')
})
