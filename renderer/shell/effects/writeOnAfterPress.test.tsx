/*
 * Checks in a real browser where typed text ends up after the user has pressed something with the
 * mouse. `show` starts both focus watchers and renders two message boxes, a commit field and a
 * button. The tests add further elements, press them, mostly through `clickAndType`, and then read
 * the values of the fields. The pause before typing is longer than the 150 ms that
 * `writeOnAfterPress` waits, so the focus has settled when the keys arrive.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../../frame/controls/Button.tsx'
import { Select } from '../../frame/controls/select/Select.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { QuestionFormShell } from '../../thread-pane/requests/formKit/QuestionFormShell.tsx'
import { QuestionOptionList } from '../../thread-pane/requests/formKit/QuestionOptionList.tsx'
import { returnLostFocus } from './returnLostFocus.ts'
import { writeOnAfterPress } from './writeOnAfterPress.ts'

/** Long enough for a user to move from the mouse to the keyboard. */
const reachForKeys = () => new Promise((resolve) => setTimeout(resolve, 250))

/**
 * Sends the keys to whatever has the focus, not to a chosen field. The field that receives them
 * therefore shows where the focus went.
 */
async function clickAndType(button: Locator, keys: string) {
  await button.click()
  await reachForKeys()
  await userEvent.keyboard(keys)
}

async function show() {
  // Both calls return a function that stops them, and `onTestFinished` runs it. Otherwise the
  // window listeners of one test would still move the focus in the next.
  onTestFinished(returnLostFocus())
  onTestFinished(writeOnAfterPress())
  // The pane ids match `data-pane-id` and `data-compose-dock` in the markup below, so each message
  // box belongs to one pane.
  useAppStore.setState({ view: { kind: 'thread', panes: ['left', 'right'] }, focusedPaneId: 'left' })
  const press = vi.fn()
  await render(
    <>
      <div data-pane-id="left">
        <div data-quorvane-composer="" data-composer-input-anchor="">
          <textarea aria-label="Message" />
        </div>
      </div>
      <div data-compose-dock="right">
        <div data-quorvane-composer="" data-composer-input-anchor="">
          <textarea aria-label="Other message" />
        </div>
      </div>
      <textarea aria-label="Commit message" data-writes-on />
      <Button onPress={press}>Pin</Button>
    </>,
  )
  // Without `exact`, the name would also match "Other message" and "Commit message".
  const message = page.getByRole('textbox', { name: 'Message', exact: true })
  // The message box must have had the focus once, so that there is a field to return to.
  await message.click()
  return { press, message, pin: page.getByRole('button', { name: 'Pin' }) }
}

it('returns the focus to the message box after a click on a button, but not after keyboard navigation', async () => {
  const { press, message, pin } = await show()
  await userEvent.keyboard('Mend')
  // "Mend" becomes "Mend the". After the second click, Backspace removes the "e" and "is" makes it
  // "Mend this". The leading space would press Pin again if the button still had the focus, and
  // the count of two rules that out.
  await clickAndType(pin, ' the')
  await clickAndType(pin, '{Backspace}is')
  await expect.element(message).toHaveValue('Mend this')
  expect(press).toHaveBeenCalledTimes(2)
  await message.click()
  await userEvent.tab()
  // Goes on until Pin has the focus, however many stops lie before it. The Tab key makes the
  // watcher forget the pressed button, so the space below reaches Pin as a third press.
  while (document.activeElement !== pin.element()) await userEvent.tab()
  await reachForKeys()
  await userEvent.keyboard(' ')
  expect(press).toHaveBeenCalledTimes(3)
})

it("doesn't return the focus to a message box that is covered by an editor", async () => {
  const { message } = await show()
  await userEvent.keyboard('Mend')
  // This layer fills the window. The message box stays in the document and keeps its text, but the
  // user can't see it.
  await render(
    <div style={{ position: 'fixed', inset: 0 }}>
      <button type="button">Preview</button>
    </div>,
  )
  await clickAndType(page.getByRole('button', { name: 'Preview' }), ' it')
  await expect.element(message).toHaveValue('Mend')
})

it('types into the message box of the pane that the user has switched to', async () => {
  const { message, pin } = await show()
  await userEvent.keyboard('Mend')
  // The last field the user typed in is the left one, while the store now names the right pane.
  // The text has to follow the store.
  useAppStore.getState().setFocusedPane('right')
  await clickAndType(pin, 'it')
  await expect.element(message).toHaveValue('Mend')
  await expect.element(page.getByRole('textbox', { name: 'Other message' })).toHaveValue('it')
})

it("returns the focus to the message box after a click on a button that can't be focused, as in Safari", async () => {
  const { message } = await show()
  await userEvent.keyboard('Mend')
  await render(
    <div tabIndex={-1}>
      <p>Changes</p>
      <button type="button" onMouseDown={(event) => event.preventDefault()}>
        Sort
      </button>
    </div>,
  )
  // A click on the paragraph focuses the element around it, and no button was pressed, so the "s"
  // is lost. Sort then prevents its own focus, which stays on that surrounding element. Because
  // the element contains the pressed button, the focus returns and only " it" is added.
  await clickAndType(page.getByText('Changes'), 's')
  await clickAndType(page.getByRole('button', { name: 'Sort' }), ' it')
  await expect.element(message).toHaveValue('Mend it')
})

it('returns the focus to the message box after a choice from a list', async () => {
  const { message } = await show()
  const onChange = vi.fn()
  const options = ['Tablet', 'Phone'].map((label) => ({ id: label, label }))
  await render(<Select aria-label="Device" options={options} value="Tablet" onChange={onChange} />)
  await page.getByRole('button', { name: /Device/ }).click()
  // Picks the option that is already selected. The list has to be gone before typing, because the
  // focus moves again when it closes.
  await page.getByRole('option', { name: 'Tablet' }).click()
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  await reachForKeys()
  // "phew" starts like "Phone", so a select that still had the focus could jump to that option by
  // its first letter.
  await userEvent.keyboard('phew')
  await expect.element(message).toHaveValue('phew')
  expect(onChange).not.toHaveBeenCalledWith('Phone')
})

it('returns the focus to the commit message after a click until the commit is made', async () => {
  const { press, message, pin } = await show()
  const note = page.getByRole('textbox', { name: 'Commit message' })
  const field = note.element() as HTMLTextAreaElement
  await note.click()
  await clickAndType(pin, 'Count')
  await clickAndType(pin, ' the')
  await expect.element(note).toHaveValue('Count the')
  // An empty commit field, as after a commit, no longer draws the focus, so the next text goes to
  // the message box.
  field.value = ''
  await clickAndType(pin, 'Now')
  await expect.element(message).toHaveValue('Now')
  await note.fill('Bake')
  // This time the field has text but can't be edited, which also sends the focus to the message
  // box.
  field.readOnly = true
  // If the button still had the focus, the space would press it again.
  await clickAndType(pin, ' bake')
  await expect.element(message).toHaveValue('Now bake')
  // Pin was clicked four times in this test. A fifth call would mean that a typed space had
  // pressed it.
  expect(press).toHaveBeenCalledTimes(4)
})

it('returns the focus to the text field of a review after a choice in its form', async () => {
  const { message } = await show()
  await render(
    <div role="dialog">
      <label>
        <input type="radio" /> Approve
      </label>
    </div>,
  )
  const review = document.createElement('textarea')
  const approve = page.getByText('Approve')
  // The dialog has no text field yet. A press inside it must not move the focus to a field
  // outside, so "Go" doesn't reach the message box.
  await clickAndType(approve, 'Go')
  await expect.element(message).toHaveValue('')
  // Sets the `data-writes-on` attribute, which marks a field that a press may return the focus to.
  // Being inside the dialog, this field is allowed after a press in the same dialog.
  review.dataset.writesOn = ''
  page.getByRole('dialog').element().prepend(review)
  review.focus()
  await clickAndType(approve, 'Well done')
  await expect.element(review).toHaveValue('Well done')
  await expect.element(message).toHaveValue('')
})

it('returns the focus to the message box after the user has chosen an answer to a question', async () => {
  const { message } = await show()
  await userEvent.keyboard('Mend')
  const options = ['Rye', 'Oats'].map((label) => ({ optionId: label, label }))
  // Choosing "Oats" moves the focus to the other option, as the next question of an agent may do.
  // That button then has to count as the pressed one.
  const onChoose = vi.fn(
    (id: string) => id === 'Oats' && page.getByText('Rye').element().closest('button')?.focus(),
  )
  const submit = vi.fn()
  await render(
    <QuestionFormShell formId="f" activeStepId="flour" isLastStep isDisabled={false} onSubmit={submit}>
      <QuestionOptionList label="Flour" options={options} value="" isDisabled={false} onChoose={onChoose} />
    </QuestionFormShell>,
  )
  for (const choice of ['Rye', 'Oats']) await clickAndType(page.getByText(choice), ' it')
  await expect.element(message).toHaveValue('Mend it it')
  // Two choices give two calls. The space in " it" would add another if an option still had the
  // focus.
  expect(onChoose).toHaveBeenCalledTimes(2)
  // Enter must still go to the chosen option. In the message field, it would send the unfinished message.
  await clickAndType(page.getByText('Rye'), '{Enter}')
  expect(onChoose).toHaveBeenLastCalledWith('Rye', true)
})

it('returns the focus from the terminal to the message box after a click in another panel', async () => {
  const { message, pin } = await show()
  await render(
    <>
      <div data-quorvane-panel="">
        <div className="xterm">
          <input aria-label="Terminal" />
        </div>
        <button type="button">Split</button>
      </div>
      <div data-quorvane-panel="">
        <button type="button">Commit</button>
      </div>
      <aside className="quorvane-sidebar-aside">
        <button type="button">Sort</button>
      </aside>
    </>,
  )
  const terminal = page.getByRole('textbox', { name: 'Terminal' })
  await terminal.click()
  // Split is in the terminal's own panel and Sort is in the sidebar. Neither takes the user away
  // from the terminal, so "ls" and " src" both go there.
  await clickAndType(page.getByRole('button', { name: 'Split' }), 'ls')
  await clickAndType(page.getByRole('button', { name: 'Sort' }), ' src')
  await expect.element(terminal).toHaveValue('ls src')
  await expect.element(message).toHaveValue('')
  // Commit is in another panel, so the text goes to the message box although the terminal was used
  // last.
  await clickAndType(page.getByRole('button', { name: 'Commit' }), 'Mend')
  await expect.element(message).toHaveValue('Mend')
  // Makes the terminal the last used field again, so that the press on Pin starts from there.
  await terminal.click()
  // Pressing a button outside all panes and panels, as on the page of a new thread, also returns the focus
  // from the terminal to the message.
  await clickAndType(pin, ' it')
  await expect.element(message).toHaveValue('Mend it')
  await expect.element(terminal).toHaveValue('ls src')
})
