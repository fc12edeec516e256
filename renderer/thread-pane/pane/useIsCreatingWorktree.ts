import { isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Whether the thread's worktree is still being created. The thread has no folder until then, and must not
 * work in its project's folder instead. Also true if another window has started the thread, or if the agent's
 * start is reported before the worktree's path.
 */
export const isCreatingWorktree = ({ status, worktreeBranch, worktreePath }: Thread): boolean =>
  isTurnActiveStatus(status) && Boolean(worktreeBranch) && !worktreePath

export const useIsCreatingWorktree = (threadId: string): boolean =>
  useAppStore(({ threads }) => {
    const thread = threadsById(threads).get(threadId)
    return thread !== undefined && isCreatingWorktree(thread)
  })
