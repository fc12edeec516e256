import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { threadWorktreeKey } from '../../../state/git/prKeys.ts'
import { useSidebarUiStore } from '../../../sidebar/useSidebarUiStore.ts'
import { closeThreadSession } from '../sessions/closeThreadSession.ts'
import { isLastOpenInWorktree } from '../removal/worktreeGroups.ts'
import { closeIdleTerminals } from '../terminals/closeFolderTerminals.ts'
import { closeThreadWindow } from '../navigation/routeWindowNavigation.ts'

/**
 * Closes what a thread no longer needs once it is done. This includes the terminals of its worktree in which
 * nothing runs, unless another open thread uses the same worktree.
 */
export function finishThreadDone(threadId: string): void {
  const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
  if (!thread?.done) return
  // Ignore a failure, because an agent that stays idle is ended after some time.
  ignoreFailure(closeThreadSession(threadId, { keepSidePanels: true }))
  putAwayDoneThread(thread)
}

/**
 * Closes the thread's window and the terminals that nobody else needs. The thread itself may not be marked as
 * done yet.
 */
export function putAwayDoneThread(thread: Thread): void {
  closeThreadWindow(thread.id)
  const { worktreePath } = thread
  const key = threadWorktreeKey(thread)
  if (!worktreePath || !key || !isLastOpenInWorktree(thread, useAppStore.getState().threads)) return
  useSidebarUiStore.getState().setWorktreeCollapsed(key, true)
  void closeIdleTerminals(worktreePath, thread.remoteServerId)
}
