import { type DragSource, type DropTarget, PANE_SOURCE_TYPES } from './dragData.ts'
import { underPointer } from './underPointer.ts'
import { useAreaDraggable, useAreaDroppable } from './useDragMember.ts'

export type ElementRef = (element: HTMLElement | null) => void

/** Makes a pane a drop target, and draggable by its handle if that is shown. */
export function usePaneDragTarget({ paneId, handleRendered }: { paneId: string; handleRendered: boolean }): {
  paneElementRef: ElementRef
  dragHandleRef: ElementRef
} {
  const { ref: dragHandleRef } = useAreaDraggable({
    id: `pane:${paneId}`,
    type: 'pane',
    data: { type: 'pane', paneId } satisfies DragSource,
    disabled: !handleRendered,
  })
  const paneElementRef = useAreaDroppable({
    id: `pane-drop:${paneId}`,
    accept: PANE_SOURCE_TYPES,
    data: { type: 'pane-drop-zone', paneId } satisfies DropTarget,
    collisionDetector: underPointer,
  })

  // The drag library gets only the handle. Without one, the whole pane would be draggable.
  return { paneElementRef, dragHandleRef }
}
