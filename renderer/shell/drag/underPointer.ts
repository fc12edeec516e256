import type { DroppableInput } from '@dnd-kit/dom'

type Detector = NonNullable<DroppableInput['collisionDetector']>

/* The toolkit's own numbers for a hit by the pointer, which outranks one by shape. */
const POINTER_HIT = { type: 2, priority: 3 } as const

/** A target only while the pointer itself is in it. By default, the dragged row touching it would be enough. */
export const underPointer: Detector = ({ dragOperation, droppable }) =>
  droppable.shape?.containsPoint(dragOperation.position.current)
    ? { id: droppable.id, value: 1, ...POINTER_HIT }
    : null

/**
 * For thin zones that lie on top of larger ones. Not by the zone's `collisionPriority`: that holds for arrow keys too,
 * and would take a row to the panes' edge when it was to go one place up.
 */
export const abovePanes: Detector = (input) => {
  const hit = underPointer(input)
  return hit && { ...hit, priority: POINTER_HIT.priority + 1 }
}
