/*
 * Sends real drag events to two file rows inside one drop target for the root folder. The row
 * handlers and the folder handlers work together through event bubbling, which the test needs the
 * DOM for.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { dragSourceProps, dropTargetProps } from './treeDrag.ts'

it('moves a file that is dropped on another file, and ignores one that is dropped on itself', async () => {
  const root = { projectLocation: { kind: 'posix' as const, path: '/bakery' } }
  const move = vi.fn(async () => undefined)
  const screen = await render(
    <div {...dropTargetProps('', move)}>
      <p {...dragSourceProps({ path: 'src/a.ts', type: 'file' }, root)}>a.ts</p>
      <p {...dragSourceProps({ path: 'src/b.ts', type: 'file' }, root)}>b.ts</p>
    </div>,
  )
  // Shared by all events, so that the type set at the start is still there on the drop.
  const dataTransfer = new DataTransfer()
  const send = (name: string, type: string) =>
    screen
      .getByText(name)
      .element()
      .dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
  // As in a browser, only an element that accepts the drag receives the drop.
  const dropOn = (name: string) => send(name, 'dragover') || send(name, 'drop')
  send('a.ts', 'dragstart')
  // The dragged row stops this event before the folder can accept it.
  dropOn('a.ts')
  expect(move).not.toHaveBeenCalled()
  dropOn('b.ts')
  expect(move).toHaveBeenCalledExactlyOnceWith('src/a.ts', '')
})
