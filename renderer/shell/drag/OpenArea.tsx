import { Draggable, Droppable } from '@dnd-kit/dom'
import { Sortable } from '@dnd-kit/dom/sortable'
import { useDragDropManager } from '@dnd-kit/react'
import { useEffect, useLayoutEffect } from 'react'
import type { DragArea } from './dragArea.ts'
import { WindowPointerSensor } from './dragSensors.ts'

/**
 * Registers the elements of a drag area with the drag library, because they were rendered before it had
 * loaded. Needs a `DragDropProvider` around it.
 */
export function OpenArea({ area }: { area: DragArea }) {
  const manager = useDragDropManager()
  useLayoutEffect(
    () => (manager ? area.open({ manager, Draggable, Droppable, Sortable }) : undefined),
    [area, manager],
  )
  useEffect(() => {
    const held = area.takeHeld()
    // Wait until the effects of the drag library's provider have run. Before that, the library would miss the
    // events of the drag.
    if (held) queueMicrotask(() => manager?.registry.sensors.get(WindowPointerSensor)?.takeUp(held))
  }, [area, manager])
  return null
}
