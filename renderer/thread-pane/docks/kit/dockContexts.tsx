import { createContext, type ReactNode, use } from 'react'

/** Where a panel of a thread is shown: above the composer, or as a card in the right panel. */
export type ThreadDockPlacement = 'composer' | 'right'

export const ThreadDockPlacementContext = createContext<ThreadDockPlacement>('composer')
export const useThreadDockPlacement = (): ThreadDockPlacement => use(ThreadDockPlacementContext)

const SortableContext = createContext(false)
export const useThreadDockSortable = (): boolean => use(SortableContext)

/** Wraps a card that has a drag handle, so that the card's header leaves room for the handle. */
export function ThreadDockSortableProvider({
  sortable = true,
  children,
}: {
  sortable?: boolean
  children: ReactNode
}) {
  return <SortableContext value={sortable}>{children}</SortableContext>
}
