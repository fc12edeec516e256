import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { dragOnto } from '../../frame/testPointer.ts'
import { DeferredListSorting } from '../deferred/deferredFeatures.ts'
import { LateDragArea } from './LateDragArea.tsx'
import { PaneDndProvider } from './PaneDndProvider.tsx'
import { useAreaDraggable, useAreaSortable } from './useDragMember.ts'

function Row() {
  const { ref, isDragging } = useAreaDraggable({
    id: 'row',
    type: 'thread',
    data: { type: 'thread', threadId: 't', projectId: 'p' },
  })
  return <div ref={ref}>{isDragging ? 'Dragged' : 'At rest'}</div>
}

const point = (name: string, clientX: number) =>
  new PointerEvent(name, { bubbles: true, isPrimary: true, pointerType: 'mouse', clientX, clientY: 9 })

it('continues a drag that began before the drag library was loaded, unless it has ended', async () => {
  // Pointer capture fails without a real pointer, so replace it.
  vi.spyOn(document.body, 'setPointerCapture').mockImplementation(() => {})
  const screen = await render(
    <PaneDndProvider>
      <Row />
    </PaneDndProvider>,
  )
  const row = screen.getByText('At rest').element()
  row.dispatchEvent(point('pointerdown', 9))
  row.dispatchEvent(point('pointermove', 30))
  await expect.element(screen.getByText('Dragged')).toBeVisible()
  row.dispatchEvent(point('pointerup', 30))
  await expect.element(screen.getByText('At rest')).toBeVisible()

  await screen.unmount()
  const again = await render(
    <PaneDndProvider>
      <Row />
    </PaneDndProvider>,
  )
  const other = again.getByText('At rest').element()
  other.dispatchEvent(point('pointerdown', 9))
  other.dispatchEvent(point('pointerup', 9))
  await expect.poll(() => other.getAttribute('aria-keyshortcuts')).toBe('Space') // The toolkit is loaded.
  other.dispatchEvent(point('pointermove', 30))
  await expect.element(again.getByText('At rest')).toBeVisible()
})

function Item({ id, index }: { id: string; index: number }) {
  const { ref } = useAreaSortable({ id, index, group: 'items', type: 'item', accept: 'item', data: {} })
  return (
    <p ref={ref} role="button" tabIndex={0}>
      {id}
    </p>
  )
}

async function renderList() {
  const onSort = vi.fn<(from: number, to: number) => void>()
  const screen = await render(
    <LateDragArea
      preload={DeferredListSorting.preload}
      toolkit={(area) => <DeferredListSorting area={area} onSort={onSort} />}
    >
      {['First', 'Second', 'Third'].map((id, index) => (
        <Item key={id} id={id} index={index} />
      ))}
    </LateDragArea>,
  )
  const speech = screen.getByRole('status')
  await expect.element(speech).toBeInTheDocument()
  return { screen, onSort, speech }
}

it('sorts a list by dragging', async () => {
  const { screen, onSort, speech } = await renderList()
  await dragOnto(
    screen.getByText('First').element(),
    screen.getByText('Third').element(),
    () => speech.element().textContent === 'First, position 3',
  )
  await expect.poll(() => onSort.mock.calls).toEqual([[0, 2]])
  await expect.element(speech).toHaveTextContent('First dropped')
})

it('describes a keyboard drag to screen readers, without marking the row as pressed', async () => {
  const { screen, onSort, speech } = await renderList()
  const first = screen.getByRole('button', { name: 'First' })
  await expect.element(first).not.toHaveAttribute('aria-pressed')
  first.element().focus()
  await userEvent.keyboard(' ')
  await expect.element(speech).toHaveTextContent('First picked up. Arrow keys move it')
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(speech).toHaveTextContent('First, position 2')
  await userEvent.keyboard(' ')
  await expect.element(speech).toHaveTextContent('First dropped')
  expect(onSort.mock.calls).toEqual([[0, 1]])
})
