import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { threadWorktreeKey } from '../../../state/git/prKeys.ts'
import { useSidebarUiStore } from '../../../sidebar/useSidebarUiStore.ts'
import { closeThreadSession } from '../sessions/closeThreadSession.ts'
import { isLastOpenInWorktree } from '../removal/worktreeGroups.ts'
import { closeWorktreeTerminals } from '../terminals/closeFolderTerminals.ts'
import { closeThreadWindow } from '../navigation/routeWindowNavigation.ts'

/** Puts away what a thread needed while it was worked on, and its worktree once nobody works there any more. */
export function finishThreadDone(threadId: string): void {
  const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
  if (!thread?.done) return
  ignoreFailure(closeThreadSession(threadId, { keepSidePanels: true })) // It is closed when it has been idle for long.
  putAwayDoneThread(thread)
}

/** This window's part of that. The thread's row may not say yet that it is done. */
export function putAwayDoneThread(thread: Thread): void {
  closeThreadWindow(thread.id)
  const { worktreePath } = thread
  const key = threadWorktreeKey(thread)
  if (!worktreePath || !key || !isLastOpenInWorktree(thread, useAppStore.getState().threads)) return
  useSidebarUiStore.getState().setWorktreeCollapsed(key, true)
  closeWorktreeTerminals(worktreePath, thread.remoteServerId)
}
