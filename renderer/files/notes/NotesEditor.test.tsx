import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { userEvent } from 'vitest/browser'
import { NotesEditor } from './NotesEditor.tsx'

it('links addresses, and leaves the names of files as they are written', async () => {
  const screen = await render(<NotesEditor projectId="bakery" isReadOnly={false} />)
  const notes = screen.getByRole('textbox', { name: 'Notes' })
  await notes.click()
  await userEvent.keyboard('README.md and main.rs, see https://example.org/a now')
  await expect.element(notes.getByRole('link')).toHaveTextContent(/^https:\/\/example.org\/a$/)
})

it('has the focus as soon as the mouse goes down below the text, however late the next frame comes', async () => {
  const screen = await render(<NotesEditor projectId="tides" isReadOnly={false} />)
  const notes = screen.getByRole('textbox', { name: 'Notes' }).element()
  const below = screen.getByRole('presentation').first().element()
  below.dispatchEvent(
    new PointerEvent('pointerdown', { pointerType: 'mouse', bubbles: true, cancelable: true }),
  )
  expect(document.activeElement).toBe(notes)
})
