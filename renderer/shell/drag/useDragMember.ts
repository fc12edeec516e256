import type { Draggable, DraggableInput, Droppable, DroppableInput } from '@dnd-kit/dom'
import type { Sortable, SortableInput } from '@dnd-kit/dom/sortable'
import { useCallback, useContext, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { DragAreaContext, type DragToolkit } from './dragArea.ts'
import { pickUpKey } from './pickUpKey.ts'

/*
 * Elements of a drag area, be it the window's or one of its own. The toolkit's own hooks need it at once: they are for
 * screens that load late themselves.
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
    // Only what has changed: the toolkit itself moves a row's `index` while it is dragged.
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
          // At once: a quick drag would be over before it shows, and a row that was let go still look dragged.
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
          // The toolkit holds on to the element, and through it to all that was rendered inside.
          queueMicrotask(() => Object.assign(entity, { element: undefined, handle: undefined }))
        }
      }),
    [area],
  )

  const attach = useCallback((name: keyof Elements, element: Element | null) => {
    const { entity, toolkit } = entered.current ?? {}
    // React lets go for a moment of a row that the toolkit has moved.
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

/** Only once the toolkit is there: before, no key begins a drag. */
function tellKey(entity: Entity, { handle, element }: Elements): void {
  const grip = handle ?? element
  if ('isDragging' in entity) grip?.setAttribute('aria-keyshortcuts', pickUpKey(grip))
}

function assignChanges<Input extends object>(entity: Entity, before: Input, now: Input): void {
  for (const key of Object.keys(now) as (keyof Input)[])
    if (!Object.is(before[key], now[key])) Object.assign(entity, { [key]: now[key] })
}
