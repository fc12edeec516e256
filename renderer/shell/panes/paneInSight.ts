import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { arePanesCovered, subscribeWorkspaceCovered } from '../overlays/useOverlayStack.ts'

/**
 * Whether the user can read a thread that has a pane in this window. Settings may lie over it, or the pane only says that the
 * thread has a window of its own. That window, like one of a side chat, shows nothing but its thread.
 */
export function isPaneInSight(threadId: string): boolean {
  if (arePanesCovered()) return false
  // They are as narrow as a phone, but have none of its pages.
  if (isSideChatOrThreadWindow()) return true
  const isOnPage = isCompactLayout() && usePanelStore.getState().mobileUtilityPage !== null
  return !isOnPage && !useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)
}

export function subscribePanesInSight(listener: () => void): () => void {
  const stops = [
    subscribeWorkspaceCovered(listener),
    usePanelStore.subscribe(listener),
    useThreadWindowsStore.subscribe(listener),
  ]
  return () => stops.forEach((stop) => stop())
}
