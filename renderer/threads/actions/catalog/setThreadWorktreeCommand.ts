import { useAppStore } from '../../../state/app/store.ts'
import { catalogHostAdapter } from './catalogHostAdapter.ts'

/** Assigns a thread to a worktree once its host has accepted that. Rejects if the host refuses. */
export async function setThreadWorktreeCommand(
  threadId: string,
  worktreePath: string,
  worktreeBranch?: string,
  { preserveProvisioning = false, isNewWorktree = false } = {},
): Promise<void> {
  const { threads, setThreadWorktree } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (!thread) return
  const host = catalogHostAdapter(thread)
  if (host) {
    const unpin = host.pinThread(threadId)
    try {
      await host.sendThreadCommand({
        kind: 'set-worktree',
        threadId: host.hostId,
        worktreePath,
        ...(worktreeBranch && { worktreeBranch }),
        ...(isNewWorktree && { isNewWorktree: true }),
      })
    } finally {
      unpin()
    }
  }
  setThreadWorktree(threadId, worktreePath, worktreeBranch, { preserveProvisioning })
}
