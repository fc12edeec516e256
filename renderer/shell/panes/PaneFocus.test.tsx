/*
 * Checks in a real browser how a click in one pane interacts with the focus in another.
 * `PaneFocus` must make the clicked pane the focused one before the button's own handler runs, but
 * only for buttons that open something beside the pane. Both tests set the shared app store first
 * and then observe what the handlers see at the moment of the press.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { keepFocusInPlace } from '../../frame/util/keepFocusInPlace.ts'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId, useFocusedPaneId } from '../../state/selectors/panes.ts'
import { ThreadDockBubbleButton } from '../../thread-pane/docks/kit/ThreadDockBubbleButton.tsx'
import { PaneFocus } from './PaneFocus.tsx'

it('opens the dock of the clicked pane, even if the user was typing in another pane', async () => {
  useAppStore.setState({ view: { kind: 'thread', panes: ['left', 'right'] } })
  const opened: (string | null)[] = []
  // Records the focused pane during the press itself, because a check after the click would miss a
  // focus change that came too late.
  const open = () => opened.push(selectFocusedPaneId(useAppStore.getState()))
  const pill = (label: string) => <ThreadDockBubbleButton label={label} onPress={open} />
  await render(
    <>
      <PaneFocus paneId="left">
        <textarea />
        {pill('Plan')}
      </PaneFocus>
      <PaneFocus paneId="right">
        {pill('Goal')}
        <button type="button" onMouseDown={keepFocusInPlace} onClick={open}>
          Mark as done
        </button>
      </PaneFocus>
    </>,
  )
  const message = page.getByRole('textbox')
  // Typing starts in the left pane, which makes it the focused one through the focus handler of
  // `PaneFocus`.
  await message.click()
  await page.getByRole('button', { name: 'Plan' }).click()
  // This button is in the right pane but keeps the focus where it is, so the second entry is still
  // "left" and the text box stays focused.
  await page.getByRole('button', { name: 'Mark as done' }).click()
  await expect.element(message).toHaveFocus()
  await page.getByRole('button', { name: 'Goal' }).click()
  expect(opened).toEqual(['left', 'left', 'right'])
})

it("opens a pane's plan with the first click, even if another pane has the focus", async () => {
  useAppStore.setState({ view: { kind: 'thread', panes: ['left', 'right'] }, focusedPaneId: 'left' })
  const press = vi.fn()
  function Plan() {
    // The label depends on the focused pane, so the first click changes the button while it is
    // being pressed. The press must still report "show", the state that the user clicked on.
    const active = useFocusedPaneId() === 'right'
    return (
      <ThreadDockBubbleButton label="Plan" active={active} onPress={() => press(active ? 'hide' : 'show')} />
    )
  }
  await render(
    <PaneFocus paneId="right">
      <Plan />
    </PaneFocus>,
  )
  await page.getByRole('button', { name: 'Show Plan' }).click()
  // A button with this name exists only once the right pane has the focus, so finding it also
  // proves that the first click moved the focus.
  await page.getByRole('button', { name: 'Hide Plan' }).click()
  expect(press.mock.calls).toEqual([['show'], ['hide']])
})
