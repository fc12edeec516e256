/*
 * Checks in a real browser that the keyboard focus survives when a focused control or a whole
 * dialog disappears. Each test installs `keepFocusInDialogs` and passes the function it returns to
 * `onTestFinished`, so that its listeners and observers don't act on the next test. The tests then
 * lose the focus in different ways and look at where it ends up, or at whether Escape still
 * reaches the dialog.
 */
import { useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { AskedConfirmation } from './AskedConfirmation.tsx'
import { askToDiscard } from './askToDiscard.ts'
import { Button } from './Button.tsx'
import { ConfirmPopover } from './ConfirmPopover.tsx'
import { keepFocusInDialogs } from './keepFocusInDialogs.ts'
import { Modal } from './Modal.tsx'

function Memories() {
  const [isOpen, setOpen] = useState(true)
  const [isAsking, setAsking] = useState(false)
  const [hasRow, setHasRow] = useState(true)
  // Closes the confirmation and removes the row with its trigger in one update, so there is no
  // Delete button left to take the focus back.
  const remove = () => {
    setAsking(false)
    setHasRow(false)
  }
  return (
    <Modal isOpen={isOpen} onOpenChange={setOpen} title="Memories">
      {hasRow && (
        <ConfirmPopover
          isOpen={isAsking}
          onOpenChange={setAsking}
          trigger={<Button>Delete</Button>}
          title="Delete this memory?"
          body="Agents forget it."
          actions={[{ label: 'Forget it', variant: 'danger', onPress: remove }]}
        />
      )}
    </Modal>
  )
}

it('Escape closes a dialog after the row that had the focus was deleted', async () => {
  onTestFinished(keepFocusInDialogs())
  await render(<Memories />)
  await page.getByRole('button', { name: 'Delete' }).click()
  await page.getByRole('button', { name: 'Forget it' }).click()
  const dialog = page.getByRole('dialog', { name: 'Memories' })
  // The focus is on the dialog itself or, if the confirmation closes slowly, on the dialog's first button.
  await expect.poll(() => dialog.element().contains(document.activeElement)).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
})

it("returns the focus to a dialog's field after a confirmation, even if the field had just lost it", async () => {
  onTestFinished(keepFocusInDialogs())
  await render(
    <>
      <Modal isOpen onOpenChange={() => undefined} title="Add server">
        {/* The dialog takes the focus twice without `autoFocus`: at once and half a second later. */}
        <input aria-label="Name" autoFocus />
      </Modal>
      <AskedConfirmation />
    </>,
  )
  const field = page.getByRole('textbox', { name: 'Name' })
  await expect.element(field).toHaveFocus()
  ;(field.element() as HTMLElement).blur()
  // Not awaited yet, because the promise settles only when the question is answered below. The
  // blurred field is still the last one recorded for its dialog, so `returnFocus` can find it
  // after the question has closed.
  const answer = askToDiscard()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await answer).toBe(false)
  await expect.element(field).toHaveFocus()
})

it('returns the focus to the page, even if the closing dialog prevents that at first', async () => {
  onTestFinished(keepFocusInDialogs())
  function Window() {
    const [isAsking, setAsking] = useState(false)
    return (
      <>
        <textarea aria-label="Message" onKeyDown={({ key }) => key === 'F2' && setAsking(true)} />
        {/* Removed without an exit animation, like the questions that `askToConfirm` shows. */}
        {isAsking && (
          <Modal isOpen onOpenChange={() => setAsking(false)} title="Really?">
            <Button autoFocus>OK</Button>
          </Modal>
        )}
      </>
    )
  }
  await render(<Window />)
  const message = page.getByRole('textbox')
  await message.click()
  // The textarea keeps the focus until the dialog takes it, so it is recorded as the element to
  // return to.
  await userEvent.keyboard('{F2}')
  await expect.element(page.getByRole('button', { name: 'OK' })).toHaveFocus()
  // Simulate that the closing dialog still keeps the focus out of the page, so that the first attempt to
  // focus the field fails.
  vi.spyOn(message.element() as HTMLElement, 'focus').mockImplementationOnce(() => {})
  // The stub swallows a single call, and later calls reach the real `focus`. So the field gets the
  // focus back only if something tries again.
  await userEvent.keyboard('{Escape}')
  await expect.element(message).toHaveFocus()
})
