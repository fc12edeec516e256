import { projectLocationPath } from '../../renderer/contracts/records/location.ts'
import type { ThreadCommandOf } from '../../renderer/contracts/records/threadCommand.ts'
import { removeWorktree } from '../git/worktrees.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import type { Commit } from '../http/commandReceipts.ts'

/** Deletes threads together with the worktree that only they use. */
export async function removeWorktreeGroup(
  { catalog, signals, log }: HostContext,
  { projectId, worktreePath, threadIds }: ThreadCommandOf<'delete-worktree-group'>,
  commit: Commit,
): Promise<void> {
  const project = catalog.project(projectId)
  const users = catalog.threadsOf(projectId).filter((thread) => thread.worktreePath === worktreePath)
  if (!project || users.some(({ id }) => !threadIds.includes(id))) {
    throw new HostError(409, 'worktree_threads_changed', 'Another thread uses this worktree by now.')
  }
  commit(() => {
    for (const id of threadIds) {
      catalog.removeThread(id)
      signals.threadRemoved(id)
    }
  })
  try {
    await removeWorktree(projectLocationPath(project.location), {
      path: worktreePath,
      force: true,
      deleteBranch: true,
    })
  } catch (error) {
    // The threads are gone as asked; a folder that stays harms nobody.
    log('threads', `A worktree could not be removed: ${error instanceof Error ? error.message : error}`)
  }
}
