import { runSyncAction } from '../../git/actions/sync.ts'
import { findReviewTarget } from '../../git/reviewTarget.ts'
import type { GitSyncCommand } from '../../git/gitSync.ts'

/** Syncs a checkout's branch with its remote, by default in both directions. Failures are shown as toasts. */
export async function syncProjectOrWorktree(
  projectId: string,
  worktreePath?: string,
  command: GitSyncCommand = 'sync',
): Promise<void> {
  const target = findReviewTarget(projectId, worktreePath)
  if (target) await runSyncAction(target, command)
}
