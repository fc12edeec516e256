/*
 * Wraps the main area in one element that serves as drop target, holds the strip for panel tabs
 * and shows a highlight while a drop would count.
 */
import { type ReactNode, useCallback } from 'react'
import { BottomDockDropStrip } from '../docks/BottomDockDropStrip.tsx'
import type { DropTarget } from './dragData.ts'
import { useMainPanelDropActive } from './dragState.ts'
import { setMainPanelDropElement } from './dropAreas.ts'
import { useAreaDroppable } from './useDragMember.ts'

/** Makes the main area a drop target. Dropping a project, worktree or panel button here opens its panel. */
export function MainPanelDropZone({ children }: { children: ReactNode }) {
  const isActive = useMainPanelDropActive()
  const ref = useAreaDroppable({
    id: 'main-panel-drop-zone',
    accept: 'sidebar-panel',
    data: { type: 'main-panel-drop-zone' } satisfies DropTarget,
  })
  // Registers the element twice: with the drag area, and for the position checks in PaneDragDrop.
  // The callback is memoized because React detaches and attaches a ref again whenever its function
  // changes.
  const attach = useCallback(
    (element: HTMLElement | null) => {
      ref(element)
      setMainPanelDropElement(element)
    },
    [ref],
  )
  return (
    <div ref={attach} className="relative h-full min-h-0">
      {children}
      <BottomDockDropStrip />
      {isActive && (
        <div
          aria-hidden
          className="pointer-events-none absolute inset-2 z-30 rounded-md border border-accent bg-accent-soft"
        />
      )}
    </div>
  )
}
