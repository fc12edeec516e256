import { Draggable, Droppable } from '@dnd-kit/dom'
import { Sortable } from '@dnd-kit/dom/sortable'
import { useDragDropManager } from '@dnd-kit/react'
import { useEffect, useLayoutEffect } from 'react'
import type { DragArea } from './dragArea.ts'
import { WindowPointerSensor } from './dragSensors.ts'

/** Within a `DragDropProvider`: lends its toolkit to an area that was drawn before. */
export function OpenArea({ area }: { area: DragArea }) {
  const manager = useDragDropManager()
  useLayoutEffect(
    () => (manager ? area.open({ manager, Draggable, Droppable, Sortable }) : undefined),
    [area, manager],
  )
  useEffect(() => {
    const held = area.takeHeld()
    // The provider, whose effects follow, must hear of the drag.
    if (held) queueMicrotask(() => manager?.registry.sensors.get(WindowPointerSensor)?.takeUp(held))
  }, [area, manager])
  return null
}
