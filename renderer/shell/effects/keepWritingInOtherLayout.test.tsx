/*
 * Resizes a real browser page between a wide and a narrow layout and checks where the focus ends
 * up. The test components give their fields a key that depends on the layout, so each resize
 * replaces the elements and the browser alone would lose the focus. Each test starts the keeper
 * before it renders and restores the page size at the end.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { keepWritingInOtherLayout } from './keepWritingInOtherLayout.ts'

function Panes() {
  const isCompact = useCompactLayout()
  // The changed key forces a new element for the same message box, so the keeper can't just hold
  // on to the old one.
  const composer = (text: string) => (
    <div key={`${text}${isCompact}`} data-quorvane-composer="">
      <div role="textbox" tabIndex={0} contentEditable suppressContentEditableWarning aria-label={text}>
        {text}
      </div>
    </div>
  )
  return ['Rye', 'Oats'].map(composer)
}

it('keeps the focus in the same message box when a tablet is turned', async () => {
  onTestFinished(keepWritingInOtherLayout())
  onTestFinished(() => page.viewport(1280, 800))
  await page.viewport(1180, 820)
  await render(<Panes />)
  const message = page.getByRole('textbox', { name: 'Oats' })
  await message.click()
  // Puts the caret at the end, so the text typed after the resize shows whether the caret was kept
  // along with the focus.
  await userEvent.keyboard('{End}')
  const former = message.element()
  await page.viewport(590, 820)
  // Waits until the old box has left the page. Otherwise, the focus check could pass on the old
  // element before the layout has changed.
  await expect.poll(() => former.isConnected).toBe(false)
  await expect.element(message).toHaveFocus()
  await userEvent.keyboard(' and rye')
  await expect.element(message).toHaveTextContent('Oats and rye')
})

it('returns the focus to a terminal that a narrow window had hidden, unless the user typed elsewhere', async () => {
  onTestFinished(keepWritingInOtherLayout())
  onTestFinished(() => page.viewport(1280, 800))
  await page.viewport(1180, 820)
  // The message field takes the focus whenever it renders, as a competitor for the terminal, which
  // exists only in the wide layout.
  function Draft() {
    const isCompact = useCompactLayout()
    return (
      <>
        <input key={String(isCompact)} aria-label="Message" ref={(field) => field?.focus()} />
        {!isCompact && (
          <div data-terminal-id="shell-1">
            <textarea aria-label="Terminal" />
          </div>
        )}
      </>
    )
  }
  await render(<Draft />)
  const message = page.getByRole('textbox', { name: 'Message' })
  const terminal = page.getByRole('textbox', { name: 'Terminal' })
  // Both rounds begin and end in the wide layout. Without typing, the terminal gets the focus
  // back; after typing in the message, the focus must stay there.
  for (const goesOn of [false, true]) {
    await terminal.click()
    await page.viewport(590, 820)
    await expect.element(message).toHaveFocus()
    if (goesOn) await userEvent.keyboard('Mend')
    await page.viewport(1180, 820)
    await expect.element(goesOn ? message : terminal).toHaveFocus()
  }
})
