import { isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Whether the thread's worktree is still being created. Until then, the thread has no folder, and must not
 * use its project's. Covers threads that another window has started, and agents whose start is reported
 * before the worktree's location.
 */
export const isCreatingWorktree = ({ status, worktreeBranch, worktreePath }: Thread): boolean =>
  isTurnActiveStatus(status) && Boolean(worktreeBranch) && !worktreePath

export const useIsCreatingWorktree = (threadId: string): boolean =>
  useAppStore(({ threads }) => {
    const thread = threadsById(threads).get(threadId)
    return thread !== undefined && isCreatingWorktree(thread)
  })
