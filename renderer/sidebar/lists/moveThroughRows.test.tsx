/*
 * Runs the key handler in a browser, over three rows that each contain a second button, and
 * follows the focus by its text.
 */
import { expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { SidebarButton } from '../SidebarButton.tsx'
import { moveThroughRows } from './moveThroughRows.ts'

it('moves from row to row with the arrow keys, and skips their buttons', async () => {
  const pressed: string[] = []
  await render(
    <div onKeyDown={moveThroughRows}>
      {['Rye', 'Oats', 'Spelt'].map((name) => (
        <SidebarButton
          key={name}
          label={name}
          suffix={<button type="button">Archive {name}</button>}
          onPress={() => pressed.push(name)}
        />
      ))}
    </div>,
  )
  const focused = () => document.activeElement?.textContent
  await userEvent.tab()
  await userEvent.keyboard('{ArrowDown}')
  expect(focused()).toBe('Oats')
  // The space must still press the focused row, Oats, before End jumps to the last one.
  await userEvent.keyboard(' {End}')
  expect(focused()).toBe('Spelt')
  expect(pressed).toEqual(['Oats'])
  // Down on the last row changes nothing, so two steps up from Spelt lead to Rye.
  await userEvent.keyboard('{ArrowDown}{ArrowUp}{ArrowUp}')
  expect(focused()).toBe('Rye')
  await userEvent.tab()
  expect(focused()).toBe('Archive Rye')
})
