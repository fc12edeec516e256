/*
 * Checks where the focus goes after a button of the find bar is used, with a small stateful
 * wrapper that keeps the typed query.
 */
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { FindBar } from './FindBar.tsx'

const onNext = vi.fn()

function Find() {
  const [query, setQuery] = useState('')
  return (
    <FindBar
      className=""
      query={query}
      onQueryChange={setQuery}
      caseSensitive={false}
      matchCount={3}
      currentIndex={0}
      onToggleCaseSensitive={() => {}}
      onNext={onNext}
      onPrev={() => {}}
      onClose={() => {}}
    />
  )
}

it('returns the focus to the search field after a click on a button, but not after using the keyboard', async () => {
  await render(<Find />)
  const field = page.getByRole('textbox')
  const next = page.getByRole('button', { name: 'Next match' })
  await field.fill('ta')
  await next.click()
  // Typed without clicking the field again, so 'tart' appears only if the click returned the
  // focus.
  await userEvent.keyboard('rt')
  await expect.element(field).toHaveValue('tart')
  await userEvent.tab()
  await userEvent.tab()
  await userEvent.tab()
  // Enter and the space each press the focused button. With the earlier click, that makes three
  // calls.
  await userEvent.keyboard('{Enter} ')
  await expect.element(next).toHaveFocus()
  expect(onNext).toHaveBeenCalledTimes(3)
})
