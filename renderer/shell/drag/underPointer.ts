import type { DroppableInput } from '@dnd-kit/dom'

type Detector = NonNullable<DroppableInput['collisionDetector']>

/*
 * The values that the drag library itself uses for a drop target below the pointer. With these, the target
 * wins against targets that only the dragged element touches.
 */
const POINTER_HIT = { type: 2, priority: 3 } as const

/**
 * Accepts a drop target only if the pointer is inside it. By default, it would be enough that the dragged row
 * touches the target.
 */
export const underPointer: Detector = ({ dragOperation, droppable }) =>
  droppable.shape?.containsPoint(dragOperation.position.current)
    ? { id: droppable.id, value: 1, ...POINTER_HIT }
    : null

/**
 * Makes a thin drop zone win against the larger one below it, if the pointer is in both. The drag library's
 * `collisionPriority` would also apply to arrow keys: a row would jump to the panes' edge instead of moving
 * one place up.
 */
export const abovePanes: Detector = (input) => {
  const hit = underPointer(input)
  return hit && { ...hit, priority: POINTER_HIT.priority + 1 }
}
