/*
 * Checks selects, text areas, dialogs and tooltips in a real browser, finding them by role and
 * name as assistive technology would. The controls don't keep their own value or open state, so
 * small components such as `AgentField` and `Confirm` hold it and pass it back. Tests that change
 * the viewport or a global rely on `afterEach` to undo that. Where a control opens something, the
 * tests also check that the focus returns to it afterwards.
 */
import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { AskedConfirmation } from './AskedConfirmation.tsx'
import { Button } from './Button.tsx'
import { ConfirmDialog } from './ConfirmDialog.tsx'
import { FormError } from './FormError.tsx'
import { Modal } from './Modal.tsx'
import { Select } from './select/Select.tsx'
import { TextArea } from './TextArea.tsx'
import { Tooltip } from './Tooltip.tsx'

// The tests share one page. A phone-sized viewport left behind would make the next select open a
// sheet, and a leftover stub would change how later components behave.
afterEach(async () => {
  vi.unstubAllGlobals()
  await page.viewport(1280, 800)
  // Wait for the desktop layout, which replaces the phone layout after a short delay.
  await expect.poll(() => document.documentElement.dataset.compactLayout).toBeUndefined()
})

const agents = [
  { id: 'claude', label: 'Claude' },
  { id: 'codex', label: 'Codex', isDisabled: true },
  { id: 'pi', label: 'Pi' },
]

function AgentField({ onChange }: { onChange: (id: string) => void }) {
  // No option has this id, so the field has to start with its placeholder instead of a label.
  const [value, setValue] = useState('gone')
  return (
    <Select
      label="Agent"
      placeholder="No agent"
      options={agents}
      value={value}
      onChange={(id) => {
        onChange(id)
        setValue(id)
      }}
    />
  )
}

it('selects an option by keyboard, and shows the placeholder for a value that no longer exists', async () => {
  const onChange = vi.fn()
  await render(<AgentField onChange={onChange} />)
  const field = page.getByRole('button', { name: /Agent/ })
  await expect.element(field).toHaveTextContent('No agent')
  await field.click()
  // Typing "p" moves to the only option that starts with it, "Pi", and Enter selects it. The mock
  // must then have one call, with the id and not the label.
  await userEvent.keyboard('p{Enter}')
  expect(onChange.mock.calls).toEqual([['pi']])
  await expect.element(field).toHaveTextContent('Pi')
  await expect.element(field).toHaveFocus()
})

it('a select opens its options in a sheet on phones', async () => {
  await page.viewport(390, 800)
  const onChange = vi.fn()
  await render(<AgentField onChange={onChange} />)
  const field = page.getByRole('button', { name: 'Agent' })
  // Opens the select by keyboard, so the sheet has to work without a press on the field.
  await userEvent.tab()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('button', { name: 'Codex' })).toBeDisabled()
  await page.getByRole('button', { name: 'Claude' }).click()
  expect(onChange.mock.calls).toEqual([['claude']])
  await expect.element(field).toHaveTextContent('Claude')
  await expect.element(field).toHaveFocus()
})

it("a text area grows with its text in browsers that don't support field-sizing", async () => {
  // Makes every feature query answer no. This has to happen before the first render, so that the
  // component never sees the browser's real answer.
  vi.stubGlobal('CSS', { ...CSS, supports: () => false })
  // Turn off `field-sizing`, because this test is about browsers that don't support it.
  const style = { fieldSizing: 'fixed' } as const
  const field = (text: string) => (
    <TextArea autoSize maxRows={8} rows={1} aria-label="Note" value={text} style={style} readOnly />
  )
  const { rerender } = await render(field('one'))
  const height = () => page.getByRole('textbox').element().clientHeight
  const low = height()
  await rerender(field('one\n2\n3\n4'))
  // Four lines needn't be four times as high as one, because `clientHeight` includes the padding.
  // The factor leaves room for that: if one line measures 30, four must exceed 54.
  expect(height()).toBeGreaterThan(3 * low * 0.6)
  await rerender(field('one'))
  // The field must also shrink. A height that was measured once and kept would pass the check
  // above, but fail here.
  expect(height()).toBe(low)
})

it('renders only the visible options of a long select', async () => {
  // In tests, the component library renders every row of a list unless this is set.
  vi.stubGlobal('process', { env: { VIRT_ON: 'true' } })
  const options = Array.from({ length: 201 }, (_, index) => ({ id: `${index}`, label: `Branch ${index}` }))
  await render(<Select label="Branch" options={options} value={null} onChange={() => {}} />)
  await page.getByRole('button', { name: /Branch/ }).click()
  await expect.element(page.getByRole('option', { name: 'Branch 0' })).toBeInTheDocument()
  // The exact number of rows depends on the height of the list, so the limit is loose, but far
  // below the 201 options.
  expect(page.getByRole('option').elements().length).toBeLessThan(40)
})

function Confirm({ onConfirm, onClose }: { onConfirm: () => void; onClose: () => void }) {
  // "pending" still counts as open, so the dialog stays while the action runs. Nothing here ends
  // that state except `onClose`.
  const [state, setState] = useState<'closed' | 'open' | 'pending'>('closed')
  return (
    <>
      <Button onPress={() => setState('open')}>Delete thread</Button>
      <ConfirmDialog
        isOpen={state !== 'closed'}
        isPending={state === 'pending'}
        title="Delete this thread?"
        body="This can't be undone."
        confirmLabel="Delete"
        onConfirm={() => {
          setState('pending')
          onConfirm()
        }}
        onClose={() => {
          setState('closed')
          onClose()
        }}
      />
    </>
  )
}

it('a confirmation dialog confirms once, stays open while the action runs, and closes with Escape', async () => {
  const onConfirm = vi.fn()
  const onClose = vi.fn()
  await render(<Confirm onConfirm={onConfirm} onClose={onClose} />)
  const opener = page.getByRole('button', { name: 'Delete thread' })
  await opener.click()
  const confirm = page.getByRole('button', { name: 'Delete', exact: true })
  await confirm.click()
  // `force` skips the wait for a button that can be pressed. Without it, the click could hang on a
  // button that is disabled while the action is pending.
  await confirm.click({ force: true })
  expect(onConfirm).toHaveBeenCalledOnce()
  await expect.element(page.getByRole('alertdialog')).toBeVisible()

  // The state is still "pending" here, so this also shows that a running action doesn't keep the
  // user in the dialog.
  await userEvent.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalledOnce()
  await expect.element(opener).toHaveFocus()

  await opener.click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // Counts both closings: Escape in the first round, and Cancel in this one.
  expect(onClose).toHaveBeenCalledTimes(2)
})

// The flag decides where the button goes: into the footer, or into the body below a block 2000
// pixels high. The error is the last thing in the body both times, so with the footer button it
// starts far out of view.
it.each([
  ['at the end of a long dialog', false],
  ['in the footer of a long dialog', true],
])('scrolls to the error message after a press on a button %s', async (_place, isFooter) => {
  function LongForm() {
    const [error, setError] = useState<string>()
    const button = <Button onPress={() => setError('This folder exists already.')}>Create</Button>
    return (
      <Modal isOpen onOpenChange={() => {}} title="Host" footer={isFooter && button}>
        <div style={{ height: 2000 }} />
        {!isFooter && button}
        <FormError text={error} />
      </Modal>
    )
  }
  await render(<LongForm />)
  await page.getByRole('button', { name: 'Create' }).click()
  const error = page.getByRole('alert')
  // A ratio of 1 requires the whole message to be visible, not just its edge.
  await expect.element(error).toBeInViewport({ ratio: 1 })
})

it('closes a dialog by its button, Escape and a press outside', async () => {
  function Dialog() {
    const [isOpen, setOpen] = useState(false)
    return (
      <>
        <Button onPress={() => setOpen(true)}>Open</Button>
        <Modal isOpen={isOpen} onOpenChange={setOpen} title="New project">
          Name
        </Modal>
      </>
    )
  }
  await render(<Dialog />)
  const opener = page.getByRole('button', { name: 'Open' })
  // These are functions, because each one may only run once the loop has opened the dialog again.
  const ways = [
    () => page.getByRole('button', { name: 'Close' }).click(),
    () => userEvent.keyboard('{Escape}'),
    async () => {
      // Wait, because an earlier press would count as the second half of a double click on the button that
      // opened the dialog.
      await new Promise((resolve) => setTimeout(resolve, 500))
      await userEvent.click(document.body, { position: { x: 9, y: 9 } })
    },
  ]
  for (const close of ways) {
    await opener.click()
    await expect.element(page.getByRole('dialog', { name: 'New project' })).toBeVisible()
    await close()
    // Waits until the dialog has left the document, because it may still be closing. The next
    // round needs a free opener.
    await expect.poll(() => page.getByRole('dialog').elements().length).toBe(0)
    await expect.element(opener).toHaveFocus()
  }
})

// `isOpen` is fixed and the handler is a mock, so the dialog stays open even after a confirmed
// discard. What counts is whether it asks its owner to close it.
it('asks before it closes a dialog with unsaved input', async () => {
  const onOpenChange = vi.fn()
  await render(
    <>
      <Modal isOpen isEdited onOpenChange={onOpenChange} title="New schedule">
        <Button autoFocus>Prompt</Button>
      </Modal>
      <AskedConfirmation />
    </>,
  )
  await userEvent.click(document.body, { position: { x: 9, y: 9 } })
  // The press removes the focus for a frame, which may take long on a busy machine, so wait until it is back.
  await expect.element(page.getByRole('button', { name: 'Prompt' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // Covers both attempts so far: neither the press outside nor Escape followed by Cancel may reach
  // the owner.
  expect(onOpenChange).not.toHaveBeenCalled()

  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'Discard' }).click()
  // Polls, because the answer to the question arrives through a promise, which may settle after
  // the click returns.
  await expect.poll(() => onOpenChange.mock.calls).toEqual([[false]])
})

it('shows the tooltip of a plain element when it gets the keyboard focus', async () => {
  await render(
    <Tooltip content="3 files changed">
      <span role="button" tabIndex={0}>
        +12
      </span>
    </Tooltip>,
  )
  // Uses Tab rather than a hover. The span can only receive the focus through its `tabIndex`, and
  // `Tooltip` wraps plain elements in `Focusable` to notice it.
  await userEvent.tab()
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('3 files changed')
})
