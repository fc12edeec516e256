/*
 * Shows the panes at once and adds their drag and drop later, by giving LateDragArea the preload
 * function and renderer of the deferred component.
 */
import type { ReactNode } from 'react'
import { DeferredPaneDragDrop } from '../deferred/deferredFeatures.ts'
import type { DragArea } from './dragArea.ts'
import { LateDragArea } from './LateDragArea.tsx'

const toolkit = (area: DragArea) => <DeferredPaneDragDrop area={area} />

/** Drag and drop for a window with panes. */
export const PaneDndProvider = ({ children }: { children: ReactNode }) => (
  <LateDragArea preload={DeferredPaneDragDrop.preload} toolkit={toolkit}>
    {children}
  </LateDragArea>
)
