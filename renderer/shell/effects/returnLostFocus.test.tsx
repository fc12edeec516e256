/*
 * Checks where the focus goes after the focused element disappears, is disabled or becomes inert.
 * The effect has to start before the first click, because it learns the earlier fields from focus
 * events and starts with an empty trail. The tests then build that trail with real clicks and
 * keys, take the last element away, and look at the focused element. Where no focus is expected,
 * they wait 400 ms, well beyond the 150 ms that the effect waits before it acts.
 */
import { useState } from 'react'
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ThreadComposer } from '../../composer/controls/ThreadComposer.tsx'
import { ComposerAddMenu } from '../../composer/menus/ComposerAddMenu.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { OverlaySurface } from '../overlays/OverlaySurface.tsx'
import { useIsWorkspaceCovered } from '../overlays/useOverlayStack.ts'
import { primeKeyboard } from '../phone/keyboardFocusShared.ts'
import { returnLostFocus } from './returnLostFocus.ts'

/**
 * `leaves` renders the element that will disappear and gets the callback that removes it. The
 * message field stays as the place to return to, and the paragraph as something to click that
 * takes no focus.
 */
function Window({ leaves }: { leaves: (close: () => void) => React.ReactNode }) {
  const [isOpen, setOpen] = useState(true)
  return (
    <>
      <input aria-label="Message" />
      <p>Some text</p>
      {isOpen && leaves(() => setOpen(false))}
    </>
  )
}

it.each([
  {
    what: 'a text field',
    leaves: (close: () => void) => (
      <input aria-label="Last" onKeyDown={({ key }) => key === 'Enter' && close()} />
    ),
  },
  {
    what: 'a disabled button',
    leaves: (close: () => void) => (
      <button
        type="button"
        aria-label="Last"
        onClick={({ currentTarget }) => {
          // A check that finds the button shown but disabled doesn't give up; it looks again after
          // 500 ms. The removal after 300 ms falls within that wait, so the later check finds the
          // button gone and goes back to the message field.
          currentTarget.disabled = true
          setTimeout(close, 300)
        }}
      />
    ),
  },
])('returns the focus to the previous field when $what disappears', async ({ leaves }) => {
  onTestFinished(returnLostFocus())
  await render(<Window leaves={leaves} />)
  const message = page.getByRole('textbox', { name: 'Message' })
  await message.click()
  await userEvent.tab()
  await expect.element(page.getByLabelText('Last')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(message).toHaveFocus()
  await userEvent.keyboard('next')
  await expect.element(message).toHaveValue('next')
})

/**
 * The anchor attribute makes this count as a thread's message field, unless it is rendered inside
 * a side chat. Where a test expects the open thread's field, `id` equals the id given to
 * `openThread`.
 */
function Composer({ id, ...input }: React.ComponentProps<'input'> & { id: string }) {
  return (
    <div data-compose-dock={id}>
      <div data-quorvane-composer="" data-composer-input-anchor="">
        <input aria-label={id} {...input} />
      </div>
    </div>
  )
}

/**
 * Changes only the store, and renders nothing. The store outlives a test, so the earlier state is
 * put back even if the test fails.
 */
function openThread(id: string) {
  const before = useAppStore.getState()
  onTestFinished(() => void useAppStore.setState(before))
  before.openThread(id)
}

it('focuses the message box of a newly opened thread, not a row of the thread list', async () => {
  onTestFinished(returnLostFocus())
  // The `key` on the composer makes React replace the input when the id changes. Without it, React
  // would reuse the element and the focus would never be lost.
  function show(id: string) {
    openThread(id)
    return (
      <>
        <button type="button">Row</button>
        <Composer key={id} id={id} />
      </>
    )
  }
  const screen = await render(show('old'))
  // Puts the row in the trail before the old message field. Simply walking back from the removed
  // field would end at this row.
  await page.getByRole('button', { name: 'Row' }).click()
  await page.getByRole('textbox', { name: 'old' }).click()
  await screen.rerender(show('found'))
  await expect.element(page.getByRole('textbox', { name: 'found' })).toHaveFocus()
})

// The draft's field is removed in the same render that opens the question, so it is already
// detached when Cancel gets the focus. The effect keeps detached elements in the trail while the
// focus moves inside a dialog. It can therefore still see that the user came from a thread's
// message field, and focuses the open thread instead of the row.
it("focuses a new thread's message box after the user has answered a confirmation dialog", async () => {
  onTestFinished(returnLostFocus())
  function Screen() {
    const [step, setStep] = useState<'draft' | 'question' | 'thread'>('draft')
    return (
      <>
        <button type="button">Row</button>
        {step === 'draft' ? (
          <Composer key="draft" id="draft" onKeyDown={({ key }) => key === 'Enter' && setStep('question')} />
        ) : (
          <Composer key="thread" id="thread" />
        )}
        {step === 'question' && (
          <div role="alertdialog">
            <button type="button" ref={(button) => button?.focus()}>
              Cancel
            </button>
            <button type="button" onClick={() => setStep('thread')}>
              Trust
            </button>
          </div>
        )}
      </>
    )
  }
  openThread('thread')
  await render(<Screen />)
  await page.getByRole('button', { name: 'Row' }).click()
  await page.getByRole('textbox', { name: 'draft' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox', { name: 'thread' })).toHaveFocus()
})

it('focuses no row of the thread list after the user has started an experiment', async () => {
  onTestFinished(returnLostFocus())
  const before = useAppStore.getState()
  onTestFinished(() => void useAppStore.setState(before))
  const row = <button type="button">Row</button>
  const screen = await render(
    <>
      {row}
      <Composer id="prompt" />
    </>,
  )
  await page.getByRole('button', { name: 'Row' }).click()
  await page.getByRole('textbox', { name: 'prompt' }).click()
  // The view is now an experiment, which has no message field to focus. The effect must stop there
  // and leave the focus to the coming page, rather than walk back to the row.
  before.openExperiment('experiment', 'project')
  await screen.rerender(<>{row}</>)
  // Simulates a busy machine, on which the next page appears late.
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(document.activeElement).toBe(document.body)
})

// The side chat's field doesn't count as a thread's message field, so the effect doesn't prefer
// the open thread. It goes back through the trail, past the removed field, to the terminal.
it('returns the focus to the terminal when a side chat closes, and not to the thread beside it', async () => {
  onTestFinished(returnLostFocus())
  openThread('thread')
  await render(
    <>
      <Composer id="thread" />
      <input aria-label="Terminal" />
      <Window
        leaves={(close) => (
          <div data-side-chat-surface="panel">
            <Composer id="side chat" onKeyDown={({ key }) => key === 'Enter' && close()} />
          </div>
        )}
      />
    </>,
  )
  await page.getByRole('textbox', { name: 'Terminal' }).click()
  await page.getByRole('textbox', { name: 'side chat' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox', { name: 'Terminal' })).toHaveFocus()
})

// The panel of the pressed button decides. Commit is in another panel than the terminal, so the
// terminal counts as finished; Close tab is in the same panel, so it doesn't. Close panel makes
// its own panel inert, and a panel that is no longer shown doesn't count as one the user acted in.
it.each([
  {
    what: 'a click outside the terminal panel',
    from: 'Terminal',
    button: 'Commit',
    goesOnIn: 'thread',
  },
  { what: 'a commit', from: 'Commit message', button: 'Commit', goesOnIn: 'thread' },
  {
    what: 'a click in the terminal panel',
    from: 'Terminal',
    button: 'Close tab',
    goesOnIn: 'Terminal',
  },
  {
    what: 'closing the panel beside it',
    from: 'Terminal',
    button: 'Close panel',
    goesOnIn: 'Terminal',
  },
])('focuses the text field $goesOnIn after $what', async ({ from, button, goesOnIn }) => {
  onTestFinished(returnLostFocus())
  openThread('thread')
  function Screen() {
    const [pressed, setPressed] = useState('')
    // The button disappears 300 ms after the press, which leaves time to type a key before the
    // focus is lost.
    const show = (name: string) =>
      pressed !== name && (
        <button type="button" onClick={() => setTimeout(setPressed, 300, name)}>
          {name}
        </button>
      )
    return (
      <>
        <Composer id="thread" />
        <div data-quorvane-panel="" inert={pressed === 'Close panel'}>
          <textarea aria-label="Commit message" data-writes-on />
          {show('Commit')}
          {show('Close panel')}
        </div>
        <div data-quorvane-panel="">
          <input className="xterm" aria-label="Terminal" />
          {show('Close tab')}
        </div>
      </>
    )
  }
  await render(<Screen />)
  const field = page.getByRole('textbox', { name: from })
  // Filling fires an input event, so the effect records that the note contained text. The
  // assignment that follows fires none, so the note is empty but still recorded, which is how the
  // effect recognizes a sent note.
  await field.fill('Fix')
  ;(field.element() as HTMLInputElement).value = ''
  // The effect stores the button's panel when the button gets the focus. The key typed next is no
  // mouse press, but it moves no focus, so the stored panel remains.
  await page.getByRole('button', { name: button }).click()
  // A fast user types before the action has finished.
  await userEvent.keyboard('x')
  await expect.element(page.getByRole('textbox', { name: goesOnIn })).toHaveFocus()
})

it('returns the focus to the message box when the user leaves settings that its menu opened', async () => {
  onTestFinished(returnLostFocus())
  function Screen() {
    const { settingsOpen, closeSettings } = usePanelStore()
    // The composer is inert while the settings cover it, and an inert element can't take the
    // focus. It can only return once the settings have closed.
    return (
      <>
        <div inert={useIsWorkspaceCovered()}>
          <ThreadComposer
            controls={[]}
            leadingControls={<ComposerAddMenu machineKey="local" />}
            submitLabel="Send"
            submitDisabled={false}
            onSubmit={() => {}}
          />
        </div>
        <OverlaySurface open={settingsOpen}>
          <button type="button" onClick={closeSettings}>
            Leave the settings
          </button>
        </OverlaySurface>
      </>
    )
  }
  await render(<Screen />)
  await page.getByRole('button', { name: 'Add to the message' }).click()
  await page.getByRole('menuitem', { name: 'MCP servers' }).click()
  await page.getByRole('menuitem', { name: 'Manage MCP servers' }).click()
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Leave the settings' }).click()
  // The test never clicks the text field itself. For a button in the composer's bar, the effect
  // chooses the message field above it, so that the next space is typed and doesn't press the
  // button.
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

it("doesn't return the focus to a field after the user has clicked beside it", async () => {
  onTestFinished(returnLostFocus())
  await render(<Window leaves={() => null} />)
  await page.getByRole('textbox', { name: 'Message' }).click()
  // The message field loses the focus but stays visible and enabled, which the effect takes as a
  // deliberate click elsewhere.
  await page.getByText('Some text').click()
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(document.activeElement).toBe(document.body)
})

it('never returns the focus to the hidden field that opens the on-screen keyboard', async () => {
  onTestFinished(returnLostFocus())
  await render(
    <Window
      leaves={(close) => <input aria-label="Last" onKeyDown={({ key }) => key === 'Enter' && close()} />}
    />,
  )
  const message = page.getByRole('textbox', { name: 'Message' })
  await message.click()
  // This field must stay out of the trail. Otherwise it would be the latest entry before the
  // removed one, and would be tried ahead of the message field.
  primeKeyboard(document.body)
  await page.getByRole('textbox', { name: 'Last' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(message).toHaveFocus()
})

it("doesn't return the focus to a field while a phone's keyboard is open", async () => {
  onTestFinished(returnLostFocus())
  // An own property hides the browser's getter and makes the visible area 300 px shorter than the
  // window, as an open keyboard does. It must be configurable, or it couldn't be deleted after the
  // test.
  Object.defineProperty(window.visualViewport, 'height', { configurable: true, get: () => innerHeight - 300 })
  onTestFinished(() => void Reflect.deleteProperty(window.visualViewport!, 'height'))
  await render(
    <Window
      leaves={(close) => <input aria-label="Last" onKeyDown={({ key }) => key === 'Enter' && close()} />}
    />,
  )
  await page.getByRole('textbox', { name: 'Message' }).click()
  await page.getByRole('textbox', { name: 'Last' }).click()
  // The effect checks for the on-screen keyboard at each key press. This press therefore counts as
  // touch input, although the clicks before it came from a mouse, and the focus stays on the page.
  await userEvent.keyboard('{Enter}')
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(document.activeElement).toBe(document.body)
})
