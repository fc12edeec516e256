import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { arePanesCovered, subscribeWorkspaceCovered } from '../overlays/useOverlayStack.ts'

/**
 * Whether the user can read a thread that has a pane in this window. Not if something covers it, such as the
 * settings, or if the pane only says that the thread is open in a separate window.
 */
export function isPaneInSight(threadId: string): boolean {
  if (arePanesCovered()) return false
  // A side chat or a separate window shows only its thread, which is always visible. Skip the checks below,
  // because they are meant for the main window: this one may be as narrow as a phone, but has no phone pages.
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
