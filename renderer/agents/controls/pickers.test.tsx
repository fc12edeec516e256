/*
 * Tests the pickers in a real browser, by role and accessible name, with mocks that record what is
 * reported. The tests cover which choices are passed on and which are held back, keyboard use of a
 * long virtualized list, and the removal of outdated ids.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { EffortControl } from './EffortControl.tsx'
import { FieldPicker } from './FieldPicker.tsx'
import { MultiChoiceFieldPicker } from './MultiChoiceFieldPicker.tsx'

/**
 * The label equals the id, so a test can find an option by the value it expects to be reported.
 */
const options = (...ids: string[]) => ids.map((id) => ({ id, label: id }))
/**
 * Matches exactly. Otherwise "30" would also find "300".
 */
const option = (name: string) => page.getByRole('option', { name, exact: true })

// Sets the size before each test, as the pickers' layout is responsive.
beforeEach(() => page.viewport(1000, 800))

it('keeps the effort menu open after a choice, and asks for confirmation only if the context size changes', async () => {
  const onChange = vi.fn()
  // Both handlers share this mock, so its calls also show the order of the choices.
  await render(
    <EffortControl
      efforts={options('low', 'high')}
      effortValue="low"
      onEffortChange={onChange}
      contextSizes={options('200k', '1m')}
      contextValue="200k"
      onContextChange={onChange}
      confirmContextChange
    />,
  )
  await page.getByRole('button', { name: 'Effort' }).click()
  await option('high').click()
  await option('200k').click()
  await option('1m').click()
  await expect.element(page.getByRole('checkbox')).toBeInTheDocument()
  // Choosing `200k`, the current size, is reported without a question. `1m` differs, so it is
  // missing here while the checkbox waits for an answer.
  expect(onChange.mock.calls).toEqual([['high'], ['200k']])
})

it('selects an option in a long list with the keyboard, and nothing with Escape', async () => {
  const onChange = vi.fn()
  vi.stubGlobal('process', { env: { VIRT_ON: 'true' } }) // Otherwise, tests render all rows.
  await render(
    <FieldPicker
      value="300"
      options={Array.from({ length: 500 }, (_, index) => String(index))}
      onChange={onChange}
    />,
  )
  const open = async () => {
    await page.getByRole('button', { name: 'Select' }).click()
    await expect.element(option('300')).toHaveFocus()
  }
  await open()
  // Proves that the list is virtualized: 500 options, but fewer than 100 rows in the document.
  expect(page.getByRole('option').elements().length).toBeLessThan(100)
  await userEvent.keyboard('{Escape}')
  // Wait until the list is unmounted. If it were opened again while it fades out, it wouldn't take the focus.
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
  await open()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  // One call in total, so Escape reported nothing. The focus began at 300, and one arrow press
  // moved it to 301.
  expect(onChange.mock.calls).toEqual([['301']])
})

it('a change in a multiple choice removes selected values that are no longer offered', async () => {
  const onChange = vi.fn()
  await render(
    <MultiChoiceFieldPicker
      aria-label="Days"
      summary="a"
      value={['gone', 'a']}
      options={options('a', 'b')}
      onChange={onChange}
    />,
  )
  await page.getByRole('button', { name: 'Days' }).click()
  await option('b').click()
  // The outer array lists the calls, the next one the arguments, and the innermost is the reported
  // selection.
  expect(onChange.mock.calls).toEqual([[['a', 'b']]])
})
