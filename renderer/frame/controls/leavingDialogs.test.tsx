/*
 * Checks how dialogs, sheets and menus close, or stay open, in awkward moments: while their pane
 * is being hidden, with a disabled button in focus, with unsaved text, before they have appeared,
 * or during a double click. Most tests run the same steps on several containers, which are wrapped
 * as `Frame` functions with equal props. `keepFocusInDialogs` is active throughout, because Escape
 * reaches a container only while the focus is inside it.
 */
import { Activity, type ReactNode, useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { AskedConfirmation } from './AskedConfirmation.tsx'
import { keepFocusInDialogs } from './keepFocusInDialogs.ts'
import { useConfirmBeforeLeaving } from './leavePage.ts'
import { Modal } from './Modal.tsx'
import { ResponsiveMenuSurface } from './ResponsiveMenuSurface.tsx'
import { MobileSheet } from './sheet/MobileSheet.tsx'
import { TextField } from './TextField.tsx'

let stop = () => {}
// `void` hides the assigned function from Vitest, which would otherwise call it as a cleanup of
// its own, in addition to `afterEach`.
beforeEach(() => void (stop = keepFocusInDialogs()))
// Runs after a failed test, too, so that fake timers and spies don't carry over into the next one.
afterEach(() => {
  vi.useRealTimers()
  stop()
  vi.restoreAllMocks()
})

/**
 * The tests call a frame as a plain function and don't render it as a component. The state stays
 * with the caller, so each test decides what `setOpen` does.
 */
type Frame = (props: {
  isOpen: boolean
  setOpen: (isOpen: boolean) => void
  children: ReactNode
}) => ReactNode

const dialog: Frame = ({ isOpen, setOpen, children }) => (
  <Modal isOpen={isOpen} onOpenChange={setOpen} title="Import">
    {children}
  </Modal>
)
const sheet: Frame = ({ isOpen, setOpen, children }) => (
  <MobileSheet isOpen={isOpen} onClose={() => setOpen(false)} label="Import">
    {children}
  </MobileSheet>
)

/**
 * The button disables itself when pressed, so the focused control stops taking keys while the
 * container stays open.
 */
function Import({ frame }: { frame: Frame }) {
  const [isOpen, setOpen] = useState(true)
  const [isBusy, setBusy] = useState(false)
  const start = (
    <button type="button" disabled={isBusy} onClick={() => setBusy(true)}>
      Start
    </button>
  )
  return frame({ isOpen, setOpen, children: start })
}

const frames = [
  { name: 'dialog', frame: dialog },
  { name: 'sheet', frame: sheet },
]

const menu: Frame = ({ isOpen, setOpen, children }) => (
  <ResponsiveMenuSurface
    isOpen={isOpen}
    onOpenChange={setOpen}
    label="Import"
    trigger={<button type="button" />}
  >
    {children}
  </ResponsiveMenuSurface>
)

it.each([...frames, { name: 'menu', frame: menu }])(
  'removes a closed $name even if its pane is hidden at the same moment',
  async ({ frame }) => {
    const pane = (isOpen: boolean, mode: 'visible' | 'hidden') => (
      <Activity mode={mode}>{frame({ isOpen, setOpen: () => {}, children: 'A file' })}</Activity>
    )
    const { rerender } = await render(pane(true, 'visible'))
    const content = page.getByText('A file')
    await expect.element(content).toBeVisible()
    // A hidden `Activity` cleans up the effects of its children but keeps their state. Hiding the
    // pane right after the close can therefore interrupt an exit that is still under way, and
    // showing it again reveals anything left behind.
    await rerender(pane(false, 'visible'))
    await rerender(pane(false, 'hidden'))
    await rerender(pane(false, 'visible'))
    // The dialog must be removed. If it were only invisible, it would still cover the window.
    await expect.element(content).not.toBeInTheDocument()
  },
)

it.each(frames)('Escape closes a $name whose focused button was disabled', async ({ frame }) => {
  await render(<Import frame={frame} />)
  await page.getByRole('button', { name: 'Start' }).click()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog', { name: 'Import' })).not.toBeInTheDocument()
})

/**
 * `AskedConfirmation` is a sibling of the frame, so it stays mounted when the frame closes.
 */
function HalfFilled({ frame }: { frame: Frame }) {
  const [isOpen, setOpen] = useState(true)
  return (
    <>
      {frame({ isOpen, setOpen, children: <MachineForm /> })}
      <AskedConfirmation />
    </>
  )
}

/**
 * Counts as edited while the name isn't empty. Typing `Oven` thus registers the form once, and
 * removing the form unregisters it.
 */
function MachineForm() {
  const [name, setName] = useState('')
  useConfirmBeforeLeaving(name !== '')
  return <TextField label="Name" value={name} onChange={setName} />
}

it.each(frames)('a $name with a half-filled form asks before it closes', async ({ frame }) => {
  await render(<HalfFilled frame={frame} />)
  const name = page.getByRole('textbox', { name: 'Name' })
  await name.fill('Oven')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await expect.element(name).toHaveValue('Oven')
  // The closed confirmation dialog returns the focus only in the next frame.
  await expect.poll(() => document.activeElement).not.toBe(document.body)
  // `dispatchEvent` returns false when a listener has called `preventDefault` on a cancelable
  // event, so the negated result is true if the page objects to the reload.
  const staysAtReload = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(staysAtReload()).toBe(true)
  // While the boot screen covers the page, the page may reload without asking, because that is how a new
  // version of the app is loaded.
  const cover = Object.assign(document.createElement('div'), { id: 'quorvane-boot' })
  // A new element has `hidden` set to false, so attaching it is enough for `objectToLeaving` to
  // treat the page as covered.
  document.body.append(cover)
  expect(staysAtReload()).toBe(false)
  cover.remove()

  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.element(name).not.toBeInTheDocument()
  // Removing the form ran the cleanup in `useConfirmBeforeLeaving`, which takes the listener away
  // once no edited form is left.
  expect(staysAtReload()).toBe(false)
})

it("removes a dialog that is closed before the phone's keyboard has appeared", async () => {
  vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(1)
  // The component library waits for an on-screen keyboard if a field had the focus within the last 0.6 s.
  // Stop the clock, so that this time doesn't pass.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  // Only intervals are faked. `setTimeout` and animation frames go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const dialogWithField = (isOpen: boolean) => (
    <Modal isOpen={isOpen} onOpenChange={() => {}} title="Add remote">
      <TextField autoFocus label="Address" value="" onChange={() => {}} />
    </Modal>
  )
  const { rerender } = await render(dialogWithField(true))
  const backdrop = () => document.querySelector<HTMLElement>('.modal__backdrop')
  // The backdrop exists but is still invisible, so the close below comes before the dialog has
  // appeared.
  await expect.poll(() => backdrop()?.style.opacity).toBe('0')
  clock.mockRestore()
  await rerender(dialogWithField(false))
  // The faked intervals stand still by themselves, so each poll moves them on by 50 ms before it
  // looks for the backdrop.
  const isGone = () => {
    vi.advanceTimersByTime(50)
    return backdrop() === null
  }
  await expect.poll(isGone).toBe(true)
})

it.each(frames)('a $name stays open when the button that opens it is double-clicked', async ({ frame }) => {
  function Opener() {
    const [isOpen, setOpen] = useState(false)
    return (
      <>
        <button type="button" onClick={() => setOpen(true)}>
          Open
        </button>
        {frame({ isOpen, setOpen, children: null })}
      </>
    )
  }
  await render(<Opener />)
  // The second press comes when the dialog is already opening, so it could be mistaken for a press
  // outside that closes it.
  await page.getByRole('button', { name: 'Open' }).dblClick()
  // Long enough for the second press to close the dialog.
  await new Promise((resolve) => setTimeout(resolve, 500))
  await expect.element(page.getByRole('dialog', { name: 'Import' })).toBeVisible()
})
