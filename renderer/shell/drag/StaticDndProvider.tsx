import type { ReactNode } from 'react'
import { DragAreaContext } from './dragArea.ts'

/** For windows and layouts in which nothing is dragged. */
export const StaticDndProvider = ({ children }: { children: ReactNode }) => (
  <DragAreaContext value={null}>{children}</DragAreaContext>
)
