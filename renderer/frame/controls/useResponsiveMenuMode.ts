import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { isChatSidebarSurface } from '../../runtime/hostObjects.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useMediaQuery } from '../util/useMediaQuery.ts'

const FINE_POINTER_QUERY = '(min-width: 768px) and (hover: hover) and (pointer: fine)'

export interface ResponsiveMenuMode {
  /** Menus are bottom sheets. */
  mobile: boolean
  /** Submenus replace their menu instead of opening beside it. */
  stackSubmenus: boolean
}

export function useResponsiveMenuMode(): ResponsiveMenuMode {
  const isCompact = useCompactLayout()
  const hasFinePointer = useMediaQuery(FINE_POINTER_QUERY)
  const isChatSidebar = isChatSidebarSurface()
  const mobile = !isChatSidebar && (isCompact || (isRemoteHttpWebsocketTransport() && !hasFinePointer))
  return { mobile, stackSubmenus: isChatSidebar }
}
