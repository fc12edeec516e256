/*
 * Tests the menus in a real browser through their triggers: mouse, keyboard, touch, long press and
 * drag. Most tests share `items` and find rows by their accessible role and name. The desktop
 * tests open the pointer menu with a right-click, and the phone test shrinks the viewport first,
 * so that the same entries appear as sheets. Results are read from mock callbacks and from the
 * menus or dialogs left in the page, often by polling, because some closing happens after the
 * event.
 */
import { DragDropManager, Draggable, Droppable } from '@dnd-kit/dom'
import { Sortable } from '@dnd-kit/dom/sortable'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { DragArea, DragAreaContext } from '../../../shell/drag/dragArea.ts'
import { useAreaDroppable } from '../../../shell/drag/useDragMember.ts'
import { dragOnto, placeOf } from '../../testPointer.ts'
import { Button } from '../Button.tsx'
import type { ContextMenuEntry } from './contextMenuEntry.ts'
import { ContextMenuTrigger } from './ContextMenuTrigger.tsx'
import { ResponsiveContextMenuTrigger } from './ResponsiveContextMenuTrigger.tsx'

/**
 * Covers each kind of entry. The leading separator and the doubled one are deliberate:
 * `menuSections` drops empty sections, so these entries give two sections, Rename with Run and
 * then the submenu.
 */
const items: ContextMenuEntry[] = [
  { type: 'separator' },
  { id: 'rename', label: 'Rename' },
  { id: 'run', label: 'Run', endAction: { id: 'stop', label: 'Stop', icon: '■' } },
  { type: 'separator' },
  { type: 'separator' },
  {
    type: 'submenu',
    id: 'open',
    label: 'Open in',
    items: [
      { id: 'editor', label: 'Editor', isDisabled: true },
      { id: 'terminal', label: 'Terminal' },
    ],
  },
]

/**
 * The match is exact, so that a name can't match a longer label that contains it.
 */
const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
const isOpen = () => page.getByRole('menu').elements().length > 0

// The phone test changes the viewport, and later tests need the desktop size again to get the
// pointer menu.
afterEach(() => page.viewport(1280, 800))

/**
 * Renders two triggers side by side. The mock receives the trigger's name before the id, so a test
 * can tell which menu reported the action.
 */
async function renderThreads() {
  const onAction = vi.fn()
  await render(
    <div style={{ display: 'flex', gap: 400 }}>
      {['First', 'Second'].map((name) => (
        <ContextMenuTrigger key={name} items={items} onAction={(id) => onAction(name, id)}>
          <button type="button">{name}</button>
        </ContextMenuTrigger>
      ))}
      <p>Elsewhere</p>
    </div>,
  )
  return onAction
}

it('the context menu opens with a right-click, works with the keyboard, and returns the focus', async () => {
  const onAction = await renderThreads()
  const first = page.getByRole('button', { name: 'First' })
  // A plain click first puts the focus on the button, so that the test can check that it returns
  // there.
  await first.click()
  await first.click({ button: 'right' })
  await expect.element(item('Rename')).toHaveFocus()
  // Four separators went in at the top level, but only the one between the two remaining sections
  // is drawn.
  expect(page.getByRole('separator').elements()).toHaveLength(1)

  // From Rename, two steps down reach Run and then Open in, and the right arrow enters the
  // submenu. Editor is disabled, so the focus lands on Terminal.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowRight}')
  await expect.element(item('Terminal')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(onAction.mock.calls).toEqual([['First', 'terminal']])
  expect(isOpen()).toBe(false)
  await expect.element(first).toHaveFocus()

  await first.click({ button: 'right' })
  await userEvent.keyboard('{Escape}')
  expect(isOpen()).toBe(false)
  await expect.element(first).toHaveFocus()
})

it('the context menu closes on a click outside, and when another one opens', async () => {
  const onAction = await renderThreads()
  await page.getByRole('button', { name: 'First' }).click({ button: 'right' })
  // The second trigger calls `closeAllContextMenus` before it sets its own opening, so the count
  // must settle at one, not two.
  await page.getByRole('button', { name: 'Second' }).click({ button: 'right' })
  await expect.poll(() => page.getByRole('menu').elements().length).toBe(1)
  await item('Rename').click()
  expect(onAction.mock.calls).toEqual([['Second', 'rename']])

  await page.getByRole('button', { name: 'First' }).click({ button: 'right' })
  await page.getByText('Elsewhere').click()
  // Polls, because `closeTopMenuOnPressOutside` defers the closing with `setTimeout` to let a
  // mouse press reach its target first.
  await expect.poll(isOpen).toBe(false)
})

it('a tap on a button outside closes the context menu without pressing the button', async () => {
  const open = vi.fn()
  await render(
    <div style={{ display: 'flex', justifyContent: 'space-between' }}>
      <ContextMenuTrigger items={items} onAction={() => {}}>
        <button type="button">First</button>
      </ContextMenuTrigger>
      <button type="button" onClick={open}>
        Open
      </button>
      <Button onPress={open}>Delete</Button>
    </div>,
  )
  // Sends real touch events. A mouse click wouldn't do, because only presses that aren't from a
  // mouse are withheld from their target.
  async function tap(name: string) {
    const at = placeOf(page.getByRole('button', { name }).element())
    await cdp().send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [at] })
    await cdp().send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  }
  // Both buttons share the `open` mock, so the counts run on. For Open, index 0, the mock has 0
  // calls after the blocked tap and 1 after the second. For Delete, index 1, it has 1 and then 2.
  for (const [index, name] of ['Open', 'Delete'].entries()) {
    await page.getByRole('button', { name: 'First' }).click({ button: 'right' })
    await expect.element(item('Rename')).toBeVisible()
    // Simulate a slow device, where the component library presses the button before the browser's own click
    // event arrives.
    const button = page.getByRole('button', { name }).element() as HTMLElement
    // `once` limits the extra click to the tap that closes the menu. The second tap then presses
    // the button a single time.
    button.addEventListener('pointerup', () => button.click(), { once: true })
    await tap(name)
    await expect.poll(isOpen).toBe(false)
    // Wait, because a press that wasn't blocked would take effect only after a while.
    await new Promise((resolve) => setTimeout(resolve, 150))
    expect(open).toHaveBeenCalledTimes(index)
    // With the menu gone, the same tap must work again, which shows that the blocking ended with
    // the first one.
    await tap(name)
    await expect.poll(() => open.mock.calls.length).toBe(index + 1)
  }
})

it('a button at the end of a menu item runs only its own action', async () => {
  const onAction = await renderThreads()
  await page.getByRole('button', { name: 'First' }).click({ button: 'right' })
  await page.getByRole('button', { name: 'Stop' }).click()
  // Exactly one call: the press must not also count as choosing Run, the row around the button.
  expect(onAction.mock.calls).toEqual([['First', 'stop']])
  expect(isOpen()).toBe(false)

  await page.getByRole('button', { name: 'Second' }).click({ button: 'right' })
  await expect.element(item('Rename')).toHaveFocus()
  // One step down reaches Run, then `handleMenuKeys` moves the focus to the enabled button at its
  // end, and Enter presses Stop.
  await userEvent.keyboard('{ArrowDown}{ArrowRight}{Enter}')
  expect(onAction.mock.lastCall).toEqual(['Second', 'stop'])
})

it('Tab closes the context menu and returns the focus', async () => {
  await renderThreads()
  const first = page.getByRole('button', { name: 'First' })
  await first.click()
  await first.click({ button: 'right' })
  await expect.element(item('Rename')).toHaveFocus()
  // `handleMenuKeys` closes the menu and cancels the browser's own Tab step, so the focus must not
  // move on to the next button.
  await userEvent.keyboard('{Tab}')
  expect(isOpen()).toBe(false)
  await expect.element(first).toHaveFocus()
})

it('a long press on a phone opens the context menu as a sheet, with a second sheet for a submenu', async () => {
  // Must come before rendering, so that the trigger starts out in its compact layout with the long
  // press.
  await page.viewport(390, 800)
  const onAction = vi.fn()
  const onPress = vi.fn()
  await render(
    <ResponsiveContextMenuTrigger label="Thread" items={items} onAction={onAction}>
      <button type="button" onClick={onPress}>
        First
      </button>
    </ResponsiveContextMenuTrigger>,
  )
  // A long press, with extra time for a busy browser. The click that follows it must not reach the row.
  await page.getByRole('button', { name: 'First' }).click({ delay: 1500 })
  await expect.element(page.getByRole('dialog', { name: 'Thread' })).toBeVisible()
  expect(onPress).not.toHaveBeenCalled()

  await page.getByRole('button', { name: 'Open in' }).click()
  await page.getByRole('button', { name: 'Terminal' }).click()
  // The id is the only argument, because `LongPressTrigger` drops the position and target.
  expect(onAction.mock.calls).toEqual([['terminal']])
  // Choosing in the submenu's sheet must close the first sheet as well.
  await expect.poll(() => page.getByRole('dialog').elements().length).toBe(0)
})

it('a menu item can be dragged onto a pane behind the menu', async () => {
  const onDragEnd = vi.fn<(source: unknown, target: unknown) => void>()
  // `data` is what the drop target receives, so the test checks for this object at the end.
  const draggable: ContextMenuEntry[] = [
    { id: 'chat', label: 'Side chat', dragSource: { id: 'chat', type: 'panel', data: { tab: 'chat' } } },
  ]
  function Pane() {
    const ref = useAreaDroppable({ id: 'pane' })
    return (
      <div ref={ref} style={{ height: 300 }}>
        Pane
      </div>
    )
  }
  const area = new DragArea()
  await render(
    <DragAreaContext value={area}>
      <ContextMenuTrigger items={draggable} onAction={() => {}}>
        <button type="button">First</button>
      </ContextMenuTrigger>
      <Pane />
    </DragAreaContext>,
  )
  // Create the drag toolkit only now, because the app also loads it after the window has rendered.
  const manager = new DragDropManager()
  // Passes the toolkit to the area that is already rendered. The function that `open` returns runs
  // when the test ends.
  onTestFinished(area.open({ manager, Draggable, Droppable, Sortable }))
  manager.monitor.addEventListener('dragend', ({ operation: { source, target } }) =>
    onDragEnd(source?.data, target?.id),
  )
  await page.getByRole('button', { name: 'First' }).click({ button: 'right' })
  await expect.element(item('Side chat')).toBeVisible()
  await dragOnto(
    item('Side chat').element(),
    page.getByText('Pane').element(),
    () => manager.dragOperation.target?.id === 'pane',
  )
  // The drop reports the row's data together with the pane's id, and the menu must be closed
  // afterwards.
  await expect.poll(() => onDragEnd.mock.calls).toEqual([[{ tab: 'chat' }, 'pane']])
  await expect.poll(isOpen).toBe(false)
})
