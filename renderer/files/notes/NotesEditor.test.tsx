/*
 * Tests the notes editor in a browser: which typed words become links, and where the focus goes
 * after a click below the text.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { userEvent } from 'vitest/browser'
import '../../theme/theme.css'
import { NotesEditor } from './NotesEditor.tsx'

it('links web addresses in notes, but not file names', async () => {
  const screen = await render(<NotesEditor projectId="bakery" isReadOnly={false} />)
  const notes = screen.getByRole('textbox', { name: 'Notes' })
  await notes.click()
  await userEvent.keyboard('README.md and main.rs, see https://example.org/a now')
  // The locator must find exactly one link, so a link on either file name would fail here too.
  await expect.element(notes.getByRole('link')).toHaveTextContent(/^https:\/\/example.org\/a$/)
})

it('focuses the notes at once when the user clicks below the text', async () => {
  const screen = await render(
    <div style={{ height: 300 }}>
      <NotesEditor projectId="tides" isReadOnly={false} />
    </div>,
  )
  // Frame callbacks don't run under this mock, so focus that waits for the next frame would fail
  // the test.
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0)
  onTestFinished(() => frames.mockRestore())
  await screen
    .getByRole('presentation')
    .first()
    .click({ force: true, position: { x: 100, y: 280 } })
  expect(document.activeElement).toBe(screen.getByRole('textbox', { name: 'Notes' }).element())
})
