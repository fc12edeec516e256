/*
 * Checks that the second half of a double click can't hit the row that moved up. It runs for a
 * plain button, which acts on `click`, and for the library's button, which has its own press
 * handling.
 */
import { useState } from 'react'
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from './Button.tsx'
import { guardDoubleClicks } from './guardDoubleClicks.ts'

const kinds = [
  ['native', (name: string, remove: () => void) => <button onClick={remove}>{name}</button>],
  ['styled', (name: string, remove: () => void) => <Button onPress={remove}>{name}</Button>],
] as const

it.each(kinds)(
  "a double click on a %s button that removes its row doesn't remove the next row, too",
  async (_kind, draw) => {
    onTestFinished(guardDoubleClicks())
    function List() {
      const [names, setNames] = useState(['Rye', 'Oat', 'Spelt'])
      return names.map((name) => (
        <div key={name}>{draw(name, () => setNames((held) => held.filter((each) => each !== name)))}</div>
      ))
    }
    await render(<List />)
    // The first click removes "Rye", so "Oat" moves to the same place under the pointer before the
    // second click arrives.
    await userEvent.dblClick(page.getByRole('button', { name: 'Rye' }))
    await expect.element(page.getByRole('button', { name: 'Rye' })).not.toBeInTheDocument()
    await expect.element(page.getByRole('button', { name: 'Oat' })).toBeInTheDocument()
    // A separate click must still work, so that rows can be removed one after another.
    await page.getByRole('button', { name: 'Oat' }).click()
    await expect.element(page.getByRole('button', { name: 'Oat' })).not.toBeInTheDocument()
  },
)
