import { DragDropProvider } from '@dnd-kit/react'
import type { ReactNode } from 'react'

const NONE: [] = []

/** For windows and layouts in which nothing is dragged: the hooks work, and no drag ever starts. */
export function StaticDndProvider({ children }: { children: ReactNode }) {
  // Without plugins, nothing is announced as draggable to screen readers either.
  return (
    <DragDropProvider sensors={NONE} plugins={NONE}>
      {children}
    </DragDropProvider>
  )
}
