import { type DragSource, type DropTarget, PANE_SOURCE_TYPES } from './dragData.ts'
import { underPointer } from './underPointer.ts'
import { useAreaDraggable, useAreaDroppable } from './useDragMember.ts'

export type ElementRef = (element: HTMLElement | null) => void

/** Makes a pane take drops, and lets it be dragged by its handle while it shows one. */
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

  // The handle is all that the toolkit gets: without one, the whole pane would drag.
  return { paneElementRef, dragHandleRef }
}
