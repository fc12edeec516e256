/*
 * Checks that keys typed on into a suddenly opened dialog don't press its focused button, and that
 * the same key works after a pause or after the user opened the dialog. The mocked `timeStamp`
 * decides what counts as a pause, so real time plays no part.
 */
import { useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { Button } from './Button.tsx'
import { keepTypingOutOfDialogs } from './keepTypingOutOfDialogs.ts'
import { Modal } from './Modal.tsx'

it('ignores keys that the user is still typing when a dialog opens', async () => {
  // Use a fixed time, because on a busy machine the test's keys are further apart than in real typing.
  const time = vi.spyOn(Event.prototype, 'timeStamp', 'get').mockReturnValue(1000)
  onTestFinished(() => time.mockRestore())
  onTestFinished(keepTypingOutOfDialogs())
  const onAccept = vi.fn()
  let ask = () => {}
  function Window() {
    const [isOpen, setOpen] = useState(false)
    ask = () => setOpen(true)
    return (
      <>
        <textarea aria-label="Message" />
        <Button onPress={ask}>Ask</Button>
        <Modal isOpen={isOpen} onOpenChange={setOpen} title="Delete everything?">
          <Button autoFocus onPress={onAccept}>
            OK
          </Button>
        </Modal>
      </>
    )
  }
  await render(<Window />)
  const ok = page.getByRole('button', { name: 'OK' })
  await page.getByRole('textbox').click()
  await userEvent.keyboard('Please')
  // Opens the dialog without a key or pointer event, as if it had opened by itself.
  ask()
  await expect.element(ok).toHaveFocus()
  await userEvent.keyboard(' do it{Enter}')
  expect(onAccept).not.toHaveBeenCalled()

  // The keys so far came at 1000, so this Enter follows 800 ms later. That exceeds the pause of
  // 700 ms, and the button receives it.
  time.mockReturnValue(1800)
  await userEvent.keyboard('{Enter}')
  expect(onAccept).toHaveBeenCalledOnce()

  // A dialog that the user has opened receives keys immediately.
  await userEvent.keyboard('{Escape}')
  await expect.element(ok).not.toBeInTheDocument()
  await page.getByRole('textbox').click()
  await userEvent.keyboard('Again')
  // The pointer press ends the typing, so the next Enter counts although the clock still stands at
  // 1800.
  await page.getByRole('button', { name: 'Ask' }).click()
  await expect.element(ok).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(onAccept).toHaveBeenCalledTimes(2)
})
