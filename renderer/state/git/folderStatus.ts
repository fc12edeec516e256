import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { GitCacheState } from './gitCache.ts'
import { worktreeKey } from './prKeys.ts'

/** Returns the known status of a project's folder, or of one of its worktrees. */
export function folderStatus(
  { statuses, worktreeStatuses }: Pick<GitCacheState, 'statuses' | 'worktreeStatuses'>,
  projectId: string,
  worktreePath: string | null | undefined,
): GitStatusEntry | undefined {
  return worktreePath ? worktreeStatuses[worktreeKey(projectId, worktreePath)] : statuses[projectId]
}
