import { type ReactNode, useMemo } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import type { PaneLayout } from '../../state/view/paneLayout.ts'
import { resolvePaneLayout } from '../../state/view/rowLayout.ts'
import { dropHandlers } from './dropHandlers.ts'
import { PaneDragDropContext } from './PaneDragDropContext.tsx'

const NO_PANES: PaneLayout = { kind: 'leaf', paneId: '__placeholder__' }

/** Drag and drop of the main window, on the panes that it shows. */
export function PaneDndProvider({ children }: { children: ReactNode }) {
  const view = useAppStore((state) => state.view)
  const paneLayout = useMemo(() => (view.kind === 'thread' && resolvePaneLayout(view)) || NO_PANES, [view])
  return (
    <PaneDragDropContext paneLayout={paneLayout} {...dropHandlers}>
      {children}
    </PaneDragDropContext>
  )
}
