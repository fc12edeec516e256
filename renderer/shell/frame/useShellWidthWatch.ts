/*
 * Measures the shell before the first paint and at each size change, and passes the result to the
 * sidebar store.
 */
import { type RefObject, useLayoutEffect } from 'react'
import { useSidebarOverlayStore } from '../../state/panels/useSidebarOverlayStore.ts'
import { MIN_MAIN_WIDTH } from './shellSizes.ts'

/**
 * Collapses the sidebar when the window becomes too narrow for it, and undoes that when there is room again.
 */
export function useShellWidthWatch(
  shellRef: RefObject<HTMLElement | null>,
  sidebarWidth: number,
  isEnabled: boolean,
): void {
  useLayoutEffect(() => {
    const shell = shellRef.current
    if (!isEnabled || !shell) return
    const measure = () => {
      const width = shell.offsetWidth
      // A shell that isn't laid out has width 0, which would otherwise count as narrow.
      if (width <= 0) return
      const sidebar = useSidebarOverlayStore.getState()
      const isNarrow = width < MIN_MAIN_WIDTH + sidebarWidth
      // Runs only when the state flips: with a sidebar of 350, between 889 and 890 pixels.
      if (isNarrow !== sidebar.isNarrow) sidebar.setAutoCollapsed(isNarrow)
      sidebar.setNarrow(isNarrow)
      sidebar.setShellWidth(width)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(shell)
    return () => observer.disconnect()
  }, [shellRef, sidebarWidth, isEnabled])
}
