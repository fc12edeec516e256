/*
 * Checks in a browser that Ctrl+W leaves the panes alone when pressed in a dialog, but closes the
 * focused pane when pressed on the page behind it.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { Modal } from '../../frame/controls/Modal.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { useKeybindingDispatcher } from './useKeybindingDispatcher.ts'

/**
 * The dialog ignores requests to close, so it is open during both presses and only the event's
 * target differs.
 */
function Page() {
  useKeybindingDispatcher()
  return (
    <>
      <button type="button">Page</button>
      <Modal isOpen onOpenChange={() => {}} title="Fork">
        <button type="button">Dialog</button>
      </Modal>
    </>
  )
}

it('ignores shortcuts for panes that are pressed in a dialog', async () => {
  useAppStore.setState({
    threads: [testThread('a'), testThread('b')],
    view: { kind: 'thread', panes: ['a', 'b'] },
    focusedPaneId: 'a',
  })
  const { getByText } = await render(<Page />)
  const panes = () => {
    const { view } = useAppStore.getState()
    return view.kind === 'thread' && view.panes
  }
  const press = (name: string) => {
    // Without `cancelable`, `preventDefault` would have no effect and the check below would fail.
    const key = new KeyboardEvent('keydown', {
      key: 'w',
      code: 'KeyW',
      ctrlKey: true,
      bubbles: true,
      cancelable: true,
    })
    getByText(name, { exact: true }).element().dispatchEvent(key)
    // The browser must not handle the key, too, because it would close its own tab.
    expect(key.defaultPrevented).toBe(true)
  }
  press('Dialog')
  expect(panes()).toEqual(['a', 'b'])
  press('Page')
  // Pane "a" had the focus, so "b" remains. Polling allows the change to arrive later.
  await expect.poll(panes).toEqual(['b'])
})
