/*
 * Checks the order in which Back closes screens, using components that render nothing and only
 * register their close functions.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { openDialogs, useClosedByBack } from './closedByBack.ts'

function Screen(props: { isOpen: boolean; close: () => void; isBeneath?: boolean }) {
  useClosedByBack(props.isOpen, props.close, () => props.isBeneath === true)
  return null
}

it('the back button closes the topmost page first, even if a panel below it opened later', async () => {
  const closePage = vi.fn()
  const closePanel = vi.fn()
  const screens = (isPanelFloating: boolean) => (
    <>
      <Screen isOpen close={closePage} />
      <Screen isOpen={isPanelFloating} isBeneath close={closePanel} />
    </>
  )
  // The panel opens in a second render, so it registers after the page. Plain appending would put
  // it on top, but `isBeneath` puts it first in the list.
  const view = await render(screens(false))
  await view.rerender(screens(true))
  openDialogs.closeTop()
  expect([closePage.mock.calls.length, closePanel.mock.calls.length]).toEqual([1, 0])
})
