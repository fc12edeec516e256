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

  // Register only the handle as a draggable element. Otherwise, the user could drag the pane by any part of
  // it.
  return { paneElementRef, dragHandleRef }
}
