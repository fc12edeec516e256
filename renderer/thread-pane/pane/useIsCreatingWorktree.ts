import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

/** Also where another window began the thread. */
export function useIsCreatingWorktree(threadId: string): boolean {
  return useAppStore(({ threads }) => {
    const { status, worktreeBranch, worktreePath } = threadsById(threads).get(threadId) ?? {}
    return status === 'launching' && Boolean(worktreeBranch) && !worktreePath
  })
}
