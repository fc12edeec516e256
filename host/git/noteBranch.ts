import { isSamePath } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * Updates the stored branch of the threads in a worktree, because agents and users may check out another one.
 * Clients show the branch as the worktree's name.
 */
export function noteBranch(
  { catalog, events }: Pick<HostContext, 'catalog' | 'events'>,
  folder: string,
  branch: string,
): void {
  // During a rebase, no branch is checked out. Keep the threads' stored branch until the rebase ends.
  if (branch === '') return
  const rows = catalog
    .threads()
    .filter(
      ({ worktreePath, worktreeBranch }) =>
        worktreePath !== undefined && worktreeBranch !== branch && isSamePath(worktreePath, folder),
    )
    .map((thread) => ({ ...thread, worktreeBranch: branch }))
  for (const row of rows) catalog.saveThread(row)
  if (rows.length > 0) events.publish({ type: 'remote-threads-changed', rows })
}
