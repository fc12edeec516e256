import { runSyncAction } from '../../git/actions/sync.ts'
import { findReviewTarget } from '../../git/reviewTarget.ts'
import type { GitSyncCommand } from '../../git/gitSync.ts'

/** Brings a checkout's branch and its remote together, both ways unless told. Failures become toasts. */
export async function syncProjectOrWorktree(
  projectId: string,
  worktreePath?: string,
  command: GitSyncCommand = 'sync',
): Promise<void> {
  const target = findReviewTarget(projectId, worktreePath)
  if (target) await runSyncAction(target, command)
}
