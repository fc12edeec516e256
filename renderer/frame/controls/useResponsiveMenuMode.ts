import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { isChatSidebarSurface } from '../../runtime/hostObjects.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useMediaQuery } from '../util/useMediaQuery.ts'

const FINE_POINTER_QUERY = '(min-width: 768px) and (hover: hover) and (pointer: fine)'

export interface ResponsiveMenuMode {
  /** Whether menus open as bottom sheets. */
  mobile: boolean
  /** Whether popovers must fit into a narrow window: the side panel of the browser extension. */
  stackSubmenus: boolean
}

export function useResponsiveMenuMode(): ResponsiveMenuMode {
  const isCompact = useCompactLayout()
  const hasFinePointer = useMediaQuery(FINE_POINTER_QUERY)
  const isChatSidebar = isChatSidebarSurface()
  const mobile = !isChatSidebar && (isCompact || (isRemoteHttpWebsocketTransport() && !hasFinePointer))
  return { mobile, stackSubmenus: isChatSidebar }
}
