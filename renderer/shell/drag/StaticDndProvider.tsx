import type { ReactNode } from 'react'
import { DragAreaContext } from './dragArea.ts'

/** Disables drag and drop for everything inside it, for example on phones. */
export const StaticDndProvider = ({ children }: { children: ReactNode }) => (
  <DragAreaContext value={null}>{children}</DragAreaContext>
)
