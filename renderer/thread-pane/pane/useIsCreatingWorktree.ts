import { isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Until then the thread has no folder: its project's would be another one. Also where another window began the thread. News of
 * the agent's start may come before that of where its worktree is.
 */
export const isCreatingWorktree = ({ status, worktreeBranch, worktreePath }: Thread): boolean =>
  isTurnActiveStatus(status) && Boolean(worktreeBranch) && !worktreePath

export const useIsCreatingWorktree = (threadId: string): boolean =>
  useAppStore(({ threads }) => {
    const thread = threadsById(threads).get(threadId)
    return thread !== undefined && isCreatingWorktree(thread)
  })
