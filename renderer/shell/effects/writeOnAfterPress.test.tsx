import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../../frame/controls/Button.tsx'
import { Select } from '../../frame/controls/select/Select.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { QuestionOptionList } from '../../thread-pane/requests/formKit/QuestionOptionList.tsx'
import { returnLostFocus } from './returnLostFocus.ts'
import { writeOnAfterPress } from './writeOnAfterPress.ts'

async function show() {
  onTestFinished(returnLostFocus())
  onTestFinished(writeOnAfterPress())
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
      <button type="button" onKeyDown={(event) => event.key === '2' && event.preventDefault()}>
        Second answer
      </button>
    </>,
  )
  const message = page.getByRole('textbox', { name: 'Message', exact: true })
  await message.click()
  return { press, message, pin: page.getByRole('button', { name: 'Pin' }) }
}

it('writes on in the message after a button was pressed by mouse between two words', async () => {
  const { press, message, pin } = await show()
  await userEvent.keyboard('Mend')
  await pin.click()
  await userEvent.keyboard(' the')
  await pin.click()
  await userEvent.keyboard('n go')
  await pin.click()
  await userEvent.keyboard('{Backspace}t on')
  await expect.element(message).toHaveValue('Mend then gt on')
  expect(press).toHaveBeenCalledTimes(3)

  await page.getByRole('button', { name: 'Second answer' }).click()
  await userEvent.keyboard('2')
  await expect.element(message).toHaveValue('Mend then gt on')
})

it('pastes into the message what a button has copied', async () => {
  const { message, pin } = await show()
  await pin.click()
  await userEvent.keyboard('{Control>}c{/Control}')
  await expect.element(pin).toHaveFocus()
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.element(message).toHaveFocus()
})

it('leaves a button its keys with nothing written yet, and where keys have led to it', async () => {
  const { press, message, pin } = await show()
  await pin.click()
  await userEvent.keyboard(' ')
  expect(press).toHaveBeenCalledTimes(2)
  await message.click()
  await userEvent.keyboard('Mend')
  await pin.click()
  await userEvent.tab()
  await userEvent.tab({ shift: true })
  await expect.element(pin).toHaveFocus()
  await userEvent.keyboard(' ')
  expect(press).toHaveBeenCalledTimes(4)
  await expect.element(message).toHaveValue('Mend')
})

it('leaves a message alone that an editor lies over: it was written there unseen, and the next Enter sent it', async () => {
  const { message } = await show()
  await userEvent.keyboard('Mend')
  await render(
    <div style={{ position: 'fixed', inset: 0 }}>
      <button type="button">Preview</button>
    </div>,
  )
  await page.getByRole('button', { name: 'Preview' }).click()
  await userEvent.keyboard(' it')
  await expect.element(message).toHaveValue('Mend')
})

it('writes into the message of the pane to which the user has gone, and not of the one that was left', async () => {
  const { message, pin } = await show()
  await userEvent.keyboard('Mend')
  useAppStore.getState().setFocusedPane('right')
  await pin.click()
  await userEvent.keyboard('it')
  await expect.element(message).toHaveValue('Mend')
  await expect.element(page.getByRole('textbox', { name: 'Other message' })).toHaveValue('it')
})

it('writes on after a button that has left the focus to what is around it, as all do in Safari', async () => {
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
  await page.getByText('Changes').click()
  await userEvent.keyboard('s')
  await page.getByRole('button', { name: 'Sort' }).click()
  await userEvent.keyboard(' it')
  await expect.element(message).toHaveValue('Mend it')
})

it('writes on after a choice from a list, which took the next letter for another one', async () => {
  const { message } = await show()
  const onChange = vi.fn()
  const options = ['Tablet', 'Phone'].map((label) => ({ id: label, label }))
  await render(<Select aria-label="Device" options={options} value="Tablet" onChange={onChange} />)
  await page.getByRole('button', { name: /Device/ }).click()
  await page.getByRole('option', { name: 'Tablet' }).click()
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  await userEvent.keyboard('phew')
  await expect.element(message).toHaveValue('phew')
  expect(onChange).not.toHaveBeenCalledWith('Phone')
})

it("writes on in a commit message after a look at a change, and in the thread's once that was sent", async () => {
  const { press, message, pin } = await show()
  const note = page.getByRole('textbox', { name: 'Commit message' })
  const field = note.element() as HTMLTextAreaElement
  await note.click()
  await pin.click()
  await userEvent.keyboard('Count')
  await pin.click()
  await userEvent.keyboard(' the')
  await expect.element(note).toHaveValue('Count the')
  field.value = ''
  await pin.click()
  await userEvent.keyboard('Now')
  await expect.element(message).toHaveValue('Now')
  await note.fill('Bake')
  field.readOnly = true
  await pin.click()
  // It would commit all that is left.
  await userEvent.keyboard(' bake')
  await expect.element(message).toHaveValue('Now bake')
  expect(press).toHaveBeenCalledTimes(4)
})

it('begins a review after a choice in its form, but writes nothing from there into what lies beside it', async () => {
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
  await approve.click()
  await userEvent.keyboard('Go')
  await expect.element(message).toHaveValue('')
  review.dataset.writesOn = ''
  page.getByRole('dialog').element().prepend(review)
  review.focus()
  await approve.click()
  await userEvent.keyboard('Well done')
  await expect.element(review).toHaveValue('Well done')
  await expect.element(message).toHaveValue('')
})

it('writes on after a choice in an answer, also where that leads to the next question', async () => {
  const { message } = await show()
  await userEvent.keyboard('Mend')
  const options = ['Rye', 'Oats'].map((label) => ({ optionId: label, label }))
  const onChoose = vi.fn(
    (id: string) => id === 'Oats' && page.getByText('Rye').element().closest('button')?.focus(),
  )
  await render(
    <QuestionOptionList label="Flour" options={options} value="" isDisabled={false} onChoose={onChoose} />,
  )
  for (const choice of ['Rye', 'Oats']) {
    await page.getByText(choice).click()
    await userEvent.keyboard(' it')
  }
  await expect.element(message).toHaveValue('Mend it it')
  expect(onChoose).toHaveBeenCalledTimes(2)
})

it('writes on in the message after a press elsewhere than at the terminals, which were used last', async () => {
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
  await page.getByRole('button', { name: 'Split' }).click()
  await userEvent.keyboard('ls')
  await page.getByRole('button', { name: 'Sort' }).click()
  await userEvent.keyboard(' src')
  await expect.element(terminal).toHaveValue('ls src')
  await expect.element(message).toHaveValue('')
  await page.getByRole('button', { name: 'Commit' }).click()
  await userEvent.keyboard('Mend')
  await expect.element(message).toHaveValue('Mend')
  await terminal.click()
  // A new thread's page is neither a pane nor a panel.
  await pin.click()
  await userEvent.keyboard(' it')
  await expect.element(message).toHaveValue('Mend it')
  await expect.element(terminal).toHaveValue('ls src')
})

it('is back in the message before the next key where that begins a composed word, but not from an answer', async () => {
  const { message, pin } = await show()
  await userEvent.keyboard('Mend')
  await render(
    <form>
      <button type="button">Third answer</button>
    </form>,
  )
  await pin.click()
  await settled()
  await expect.element(pin).toHaveFocus()
  await message.click()
  const end = new CompositionEvent('compositionend', { data: '你好', bubbles: true })
  message.element().dispatchEvent(end)
  await pin.click()
  await expect.element(message).toHaveFocus()
  const answer = page.getByRole('button', { name: 'Third answer' })
  await answer.click()
  await settled()
  await expect.element(answer).toHaveFocus()
})

const settled = () => new Promise((resolve) => setTimeout(resolve, 300))

it("writes on with what Option types on a Mac, where it isn't a command", async () => {
  const { message, pin } = await show()
  await pin.click()
  await userEvent.keyboard('{Alt>}g{/Alt}')
  await expect.element(pin).toHaveFocus()
  vi.stubGlobal('quorvane', { platform: 'darwin' })
  onTestFinished(() => void vi.unstubAllGlobals())
  await userEvent.keyboard('{Alt>}g{/Alt}')
  await expect.element(message).toHaveFocus()
})
