import type { ReactNode } from 'react'
import { DragAreaContext } from './dragArea.ts'

/** For windows and layouts without drag and drop. */
export const StaticDndProvider = ({ children }: { children: ReactNode }) => (
  <DragAreaContext value={null}>{children}</DragAreaContext>
)
