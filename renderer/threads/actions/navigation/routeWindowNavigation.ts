import { callHost, isSideChatOrThreadWindow, readBridge } from '../../../runtime/bridge.ts'
import { isSideChatThread } from '../../../state/app/sideChats.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useThreadWindowsStore } from '../../../state/app/threadWindows.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import type { ThreadTarget } from '../../../contracts/shell/windows.ts'

/**
 * If a thread or view belongs in another window, opens it there and returns true. A thread with its own
 * window is shown in that window. The windows of threads and side chats show nothing but their own
 * conversation, so they send everything else to the main window.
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
 * Closes the thread's own window, if there is one. Only the main window does this, once the host has accepted
 * the change: a window that closes itself would cut off its own request.
 */
export function closeThreadWindow(threadId: string): void {
  if (isSideChatOrThreadWindow() || !useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)) return
  readBridge()?.closeThreadWindow?.(threadId).catch(reportCommandFailure)
}
