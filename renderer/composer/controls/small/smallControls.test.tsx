/*
 * Checks the context size confirmation, a labelled switch and the segmented tabs in a browser,
 * because the results depend on real layout, bubbling clicks and keyboard focus. The first test
 * shares localStorage with the component, so it clears it before and after.
 */
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { ContextReloadConfirmPopover, shouldConfirmContextChange } from './ContextReloadConfirmPopover.tsx'

it('asks before changing the context size until the user confirms and chooses not to be asked again', async () => {
  localStorage.clear()
  const [onConfirm, onCancel] = [vi.fn(), vi.fn()]
  await render(
    <ContextReloadConfirmPopover
      anchorPosition={{ x: 400, y: 500 }}
      contextLabel="1M"
      onConfirm={onConfirm}
      onCancel={onCancel}
    />,
  )
  const bubble = page.getByRole('dialog', { name: 'Switch to 1M?' })
  // A rounded quotient of 10 means a bottom edge at about 475 to 525 pixels, so the popover sits
  // above its anchor at y = 500. Polling gives the position time to settle.
  await expect
    .poll(() => Math.round(bubble.element().closest('.popover')!.getBoundingClientRect().bottom / 50))
    .toBe(10)
  await page.getByText("Don't ask again").click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // The box is ticked by now, yet cancelling must leave the flag true. The mocked onCancel doesn't
  // remove the dialog, so the next step can confirm the same one.
  expect([onCancel.mock.calls.length, shouldConfirmContextChange()]).toEqual([1, true])
  await page.getByRole('button', { name: 'Switch', exact: true }).click()
  expect([onConfirm.mock.calls.length, shouldConfirmContextChange()]).toEqual([1, false])
  localStorage.clear()
})

it("a click on a switch toggles it once, and doesn't click the row around it", async () => {
  const [onChange, onRowClick] = [vi.fn(), vi.fn()]
  // A click on a label makes the browser send a second click to its input. Ignoring that one
  // leaves only clicks on the rest of the switch to count as clicks on the row.
  const { container } = await render(
    <div role="presentation" onClick={({ target }) => target instanceof HTMLInputElement || onRowClick()}>
      <SwitchLabel onChange={onChange}>Thinking</SwitchLabel>
    </div>,
  )
  await userEvent.click(container.querySelector('.switch__control')!)
  expect([onChange.mock.calls, onRowClick.mock.calls]).toEqual([[[true]], []])
})

it('the arrow keys move through the enabled tabs, and wrap around', async () => {
  function Tabs() {
    const [active, setActive] = useState('a')
    const tabs = ['a', 'b', 'c'].map((id) => ({ id, label: id, disabled: id === 'b' }))
    return <SegmentedTabs ariaLabel="Letters" tabs={tabs} active={active} onChange={setActive} />
  }
  await render(<Tabs />)
  await page.getByRole('tab', { name: 'a' }).click()
  // Each key starts from the tab that the previous one reached: right skips the disabled b, down
  // wraps from c to a, left wraps back to c.
  for (const [key, name] of Object.entries({ ArrowRight: 'c', ArrowDown: 'a', ArrowLeft: 'c', Home: 'a' })) {
    await userEvent.keyboard(`{${key}}`)
    await expect.element(page.getByRole('tab', { name, selected: true })).toHaveFocus()
  }
})
