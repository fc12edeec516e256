/*
 * Tests the panel region in a real browser, because the results depend on layout, focus and key
 * presses. The tests rerender one mounted region with and without `overlay`, to switch it between
 * docked and floating as the shell does.
 */
import { createRef } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ShellPanelRegion } from './ShellPanelRegion.tsx'
import { useShellSizes } from './useShellPanelResize.ts'

it('a high bottom panel shrinks in a low window, so that the conversation stays visible', async () => {
  // Registered first, so that the viewport is restored even if an expectation fails.
  onTestFinished(() => page.viewport(1280, 800))
  useShellSizes.setState({ 'panel-bottom': 500 })
  await render(
    <ShellPanelRegion kind="panel-bottom" isOpen ariaLabel="Resize" mainRef={createRef()}>
      <p>Terminal</p>
    </ShellPanelRegion>,
  )
  const heightIn = async (windowHeight: number) => {
    await page.viewport(800, windowHeight)
    return document.querySelector<HTMLElement>('[data-quorvane-panel] > div')!.offsetHeight
  }
  // The stored height of 500 is the upper limit. At 900 it fits; at 700 the panel gives up 100 so
  // that the main area keeps 300; at 400 only 100 would be left, so the panel's minimum of 200
  // applies.
  expect([await heightIn(900), await heightIn(700), await heightIn(400)]).toEqual([500, 400, 200])
})

it('a side panel closes on Escape only while it floats over the conversation', async () => {
  const dismiss = vi.fn()
  const region = (isFloating: boolean) => (
    <ShellPanelRegion
      kind="panel"
      isOpen
      ariaLabel="Resize"
      mainRef={createRef()}
      overlay={isFloating ? { isReady: true, top: '0px', range: { min: 200, max: 600 }, dismiss } : undefined}
    >
      <button>Commit</button>
    </ShellPanelRegion>
  )
  const view = await render(region(false))
  // Puts the focus inside the panel, so that the ignored Escape isn't explained by a key pressed
  // elsewhere.
  await page.getByRole('button', { name: 'Commit' }).click()
  await userEvent.keyboard('{Escape}')
  expect(dismiss).not.toHaveBeenCalled()
  await view.rerender(region(true))
  await userEvent.keyboard('{Escape}')
  expect(dismiss).toHaveBeenCalledOnce()
})

it('a side panel takes the focus when it begins to float, and returns it when it closes', async () => {
  // `isReady` follows `isOpen`, so a floating panel counts as shown as soon as it is open.
  const shell = (isOpen: boolean, isFloating: boolean) => (
    <div className="quorvane-shell">
      <input aria-label="Terminal" />
      <ShellPanelRegion
        kind="panel"
        isOpen={isOpen}
        ariaLabel="Resize"
        mainRef={createRef()}
        overlay={
          isFloating
            ? { isReady: isOpen, top: '0px', range: { min: 200, max: 600 }, dismiss: () => undefined }
            : undefined
        }
      >
        <button>Commit</button>
      </ShellPanelRegion>
    </div>
  )
  const view = await render(shell(true, false))
  const terminal = page.getByRole('textbox', { name: 'Terminal' })
  await terminal.click()
  await view.rerender(shell(true, true))
  // `contains` is also true for the element itself, so the focus may be on the region or on its
  // button.
  await expect.poll(() => document.activeElement?.contains(document.querySelector('button'))).toBe(true)
  // Focus the input, as a menu does that closes late and returns the focus.
  document.querySelector('input')!.focus()
  await expect.element(terminal).not.toHaveFocus()
  // The panel still has its overlay while it closes, so this tests closing, not docking.
  await view.rerender(shell(false, true))
  await expect.element(terminal).toHaveFocus()

  // In Safari and by touch, pressing the button that opens the panel doesn't focus it, so nothing has the
  // focus.
  document.querySelector('input')!.blur()
  await view.rerender(shell(true, true))
  await expect.poll(() => document.activeElement?.closest('[data-quorvane-panel]')).toBeTruthy()
})
