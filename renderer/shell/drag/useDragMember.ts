import type { Draggable, DraggableInput, Droppable, DroppableInput } from '@dnd-kit/dom'
import type { Sortable, SortableInput } from '@dnd-kit/dom/sortable'
import { useCallback, useContext, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { DragAreaContext, type DragToolkit } from './dragArea.ts'
import { pickUpKey } from './pickUpKey.ts'

/*
 * Hooks for elements that can be dragged or dropped on. The drag library has similar hooks, but they only
 * work once it has loaded, and these elements render earlier.
 */

export function useAreaDraggable(input: Pick<DraggableInput, 'id' | 'type' | 'data' | 'disabled'>) {
  return useDragMember(input, ({ Draggable, manager }, all) => {
    return new Draggable({ ...all, register: false }, manager)
  })
}

export function useAreaDroppable(
  input: Pick<DroppableInput, 'id' | 'accept' | 'data' | 'collisionDetector'>,
) {
  return useDragMember(input, ({ Droppable, manager }, all) => {
    return new Droppable({ ...all, register: false }, manager)
  }).ref
}

type SortableRow = Pick<
  SortableInput<Record<string, unknown>>,
  'id' | 'index' | 'group' | 'type' | 'accept' | 'data' | 'disabled'
> &
  Pick<DroppableInput, 'collisionDetector'>

export function useAreaSortable(input: SortableRow) {
  const { ref, handleRef } = useDragMember(input, ({ Sortable, manager }, all) => {
    return new Sortable({ ...all, register: false } as SortableInput<Record<string, unknown>>, manager)
  })
  return { ref, handleRef }
}

type Entity = Draggable | Droppable | Sortable
type Elements = { element?: Element | undefined; handle?: Element | undefined }
type Make<Input> = (
  toolkit: DragToolkit,
  input: Input & Elements & { effects: () => (() => void)[] },
) => Entity

function useDragMember<Input extends object>(input: Input, make: Make<Input>) {
  const area = useContext(DragAreaContext)
  const [isDragging, setDragging] = useState(false)
  const elements = useRef<Elements>({})
  const latest = useRef({ input, make })
  const entered = useRef<{ entity: Entity; toolkit: DragToolkit }>(undefined)

  useLayoutEffect(() => {
    const before = latest.current.input
    latest.current = { input, make }
    // The drag library itself changes a row's `index` during a drag, so only assign changed values.
    if (entered.current) assignChanges(entered.current.entity, before, input)
  })

  useLayoutEffect(
    () =>
      area?.join((toolkit) => {
        let shown = false
        const follow = () => {
          const now = 'isDragging' in entity && entity.isDragging
          if (now === shown) return
          shown = now
          // Render the mark of a dragged element at once. Otherwise, a quick drag would end before the mark
          // appears, and the dropped row would still look dragged.
          queueMicrotask(() => flushSync(() => setDragging(now)))
        }
        const { input: first, make: makeFirst } = latest.current
        const entity = makeFirst(toolkit, { ...first, ...elements.current, effects: () => [follow] })
        entered.current = { entity, toolkit }
        entity.register()
        tellKey(entity, elements.current)
        return () => {
          entity.unregister()
          entered.current = undefined
          if (shown) setDragging(false)
          // Clear the elements, because the drag library keeps this object. Otherwise, everything that was
          // rendered inside them would stay in memory.
          queueMicrotask(() => Object.assign(entity, { element: undefined, handle: undefined }))
        }
      }),
    [area],
  )

  const attach = useCallback((name: keyof Elements, element: Element | null) => {
    const { entity, toolkit } = entered.current ?? {}
    // React briefly clears the ref of a row that the drag library has moved, so don't unregister such a row.
    const isMoved = name === 'element' && !element && entity?.element?.isConnected
    if (isMoved && !toolkit?.manager.dragOperation.status.idle) return
    elements.current[name] = element ?? undefined
    if (!entity) return
    Object.assign(entity, { [name]: element ?? undefined })
    tellKey(entity, elements.current)
  }, [])
  const ref = useCallback((element: Element | null) => attach('element', element), [attach])
  const handleRef = useCallback((element: Element | null) => attach('handle', element), [attach])
  return { ref, handleRef, isDragging }
}

/**
 * Tells screen readers which key starts a drag. Call it once the drag library has loaded, because no key
 * works before.
 */
function tellKey(entity: Entity, { handle, element }: Elements): void {
  const grip = handle ?? element
  if ('isDragging' in entity) grip?.setAttribute('aria-keyshortcuts', pickUpKey(grip))
}

function assignChanges<Input extends object>(entity: Entity, before: Input, now: Input): void {
  for (const key of Object.keys(now) as (keyof Input)[])
    if (!Object.is(before[key], now[key])) Object.assign(entity, { [key]: now[key] })
}
