/*
 * Runs the comment editor in a real browser, because scrolling and keyboard input are under test.
 * Each test uses a random `keptAs`, so an edit stored by another test can't open the form early.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { EditableCommentBody } from './EditableCommentBody.tsx'

// The 600px spacer is taller than the 300px section, so the comment starts below the visible part.
it('scrolls the whole form into view when the user edits the last comment', async () => {
  await render(
    <section style={{ height: 300, overflow: 'auto' }}>
      <div style={{ height: 600 }} />
      <EditableCommentBody
        body={'One more line\n\n'.repeat(4)}
        keptAs={crypto.randomUUID()}
        disabled={false}
        onSave={async () => true}
      />
    </section>,
  )
  await page.getByRole('button', { name: 'Edit comment' }).click()
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom
  const save = page.getByRole('button', { name: 'Save' })
  await expect.element(save).toBeInTheDocument()
  const section = save.element().closest('section')!
  // Polls because scrolling may take time. Zero or less means that the button's bottom edge isn't
  // below the section's.
  await expect.poll(() => bottomOf(save.element()) - bottomOf(section)).toBeLessThanOrEqual(0)
})

it('saves an edited comment with the shortcut that sends a new one', async () => {
  const save = vi.fn(async () => true)
  await render(<EditableCommentBody body="Old" keptAs={crypto.randomUUID()} disabled={false} onSave={save} />)
  await page.getByRole('button', { name: 'Edit comment' }).click()
  await page.getByRole('textbox').fill('Older')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  // The form closes because `save` resolves to true.
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  expect(save).toHaveBeenCalledExactlyOnceWith('Older', 'Old')
})
