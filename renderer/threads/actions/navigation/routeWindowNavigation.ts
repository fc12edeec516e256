import { callHost, isSideChatOrThreadWindow, readBridge } from '../../../runtime/bridge.ts'
import { isSideChatThread } from '../../../state/app/sideChats.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useThreadWindowsStore } from '../../../state/app/threadWindows.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import type { ThreadTarget } from '../../../contracts/shell/windows.ts'

/**
 * True when another window takes the request. A thread with a window of its own is shown there; such a window, and that
 * of a side chat, leaves all but its one conversation to the main window.
 */
export function routeWindowNavigation(target: ThreadTarget, threadId?: string): boolean {
  const hasOwnWindow =
    threadId !== undefined && useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)
  if (!isSideChatOrThreadWindow()) {
    if (hasOwnWindow) callHost('focusThreadWindow', threadId).catch(reportCommandFailure)
    return hasOwnWindow
  }
  const about = threadId ?? shownPanes(useAppStore.getState().view)[0]
  if (!about || hasOwnWindow || (threadId && isSideChatThread(threadId))) return false
  callHost('showInMainWindow', { threadId: about, target }).catch(reportCommandFailure)
  return true
}

/**
 * Nothing happens to threads without a window of their own. Nor does such a window close itself: what it is telling the
 * host would be cut off. The main window closes it once the host has agreed.
 */
export function closeThreadWindow(threadId: string): void {
  if (isSideChatOrThreadWindow() || !useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)) return
  readBridge()?.closeThreadWindow?.(threadId).catch(reportCommandFailure)
}
