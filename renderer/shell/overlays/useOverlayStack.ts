import { useId, useLayoutEffect } from 'react'
import { create } from 'zustand'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/** The ids of the overlays that cover the window, the one opened last at the end. */
const useSurfaceIds = create<string[]>()(() => [])

export const isWorkspaceCovered = (): boolean => useSurfaceIds.getState().length > 0
/**
 * Whether anything covers the panes: an overlay, or a browser that floats over them or fills the window. A
 * compact window has no such browser.
 */
export const arePanesCovered = (): boolean =>
  isWorkspaceCovered() || (usePanelStore.getState().browserOverlayOpen && !isCompactLayout())
export const subscribeWorkspaceCovered = (listener: () => void) => useSurfaceIds.subscribe(listener)
/** Calls `listener` whenever an overlay opens, even if the window was already covered. */
export const subscribeSurfaceOpened = (listener: () => void) =>
  useSurfaceIds.subscribe((ids, before) => {
    if (ids.length > before.length) listener()
  })
export const useIsWorkspaceCovered = (): boolean => useSurfaceIds((ids) => ids.length > 0)

/** Returns an overlay's place among those that cover the window. The one that opens last is on top. */
export function useOverlayStack(isCovering: boolean): { level: number; isCovered: boolean } {
  const id = useId()
  const ids = useSurfaceIds()
  useLayoutEffect(() => {
    if (!isCovering) return
    useSurfaceIds.setState((held) => [...held, id], true)
    return () => useSurfaceIds.setState((held) => held.filter((other) => other !== id), true)
  }, [id, isCovering])
  const level = ids.includes(id) ? ids.indexOf(id) : ids.length
  return { level, isCovered: level < ids.length - 1 }
}
