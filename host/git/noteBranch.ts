import { isSamePath } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'

/** Threads are listed by the branch of their worktree, and agents and users check others out there. */
export function noteBranch(
  { catalog, events }: Pick<HostContext, 'catalog' | 'events'>,
  folder: string,
  branch: string,
): void {
  // In the middle of a rebase there is none.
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
