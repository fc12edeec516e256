import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { ports } from '../../ports.ts'
import { useSidebarUiStore } from '../../../sidebar/useSidebarUiStore.ts'
import { closeThreadSession } from '../sessions/closeThreadSession.ts'
import { closeWorktreeTerminals } from '../terminals/closeFolderTerminals.ts'

/** Puts away what a thread needed while it was worked on, and its worktree once nobody works there any more. */
export function finishThreadDone(threadId: string): void {
  const { threads } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (!thread?.done) return
  ports.closeThreadWindow(threadId)
  ignoreFailure(closeThreadSession(threadId, { keepSidePanels: true })) // It is closed when it has been idle for long.

  const { worktreePath } = thread
  const isWorktreeLeft = threads.every(
    (other) => other.worktreePath !== worktreePath || other.done || other.archived,
  )
  if (!worktreePath || !isWorktreeLeft) return
  useSidebarUiStore.getState().setWorktreeCollapsed(worktreePath, true)
  closeWorktreeTerminals(worktreePath, thread.remoteServerId)
}
