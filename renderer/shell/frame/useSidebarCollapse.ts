import { createContext, use } from 'react'
import { useShallow } from 'zustand/shallow'
import {
  collapseSidebar,
  expandSidebar,
  isSidebarOverlayShown,
  useSidebarOverlayStore,
} from '../../state/panels/useSidebarOverlayStore.ts'

export interface SidebarCollapse {
  isCollapsed: boolean
  /** Whether the sidebar covers the content, or is sliding out from there. */
  isOverlay: boolean
  closingOverlay: boolean
  collapse: () => void
  expand: () => void
}

export const ALWAYS_EXPANDED_SIDEBAR: SidebarCollapse = {
  isCollapsed: false,
  isOverlay: false,
  closingOverlay: false,
  collapse: () => undefined,
  expand: () => undefined,
}

/** Gives the components below their own sidebar state, instead of the window's. */
export const SidebarCollapseContext = createContext<SidebarCollapse | null>(null)

export function useSidebarCollapse(): SidebarCollapse {
  const given = use(SidebarCollapseContext)
  return useSidebarOverlayStore(
    useShallow(
      (state) =>
        given ?? {
          isCollapsed: state.isCollapsed,
          isOverlay: isSidebarOverlayShown(state),
          closingOverlay: state.closingOverlay,
          collapse: collapseSidebar,
          expand: expandSidebar,
        },
    ),
  )
}
