import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { ThreadCommandOf } from '../../renderer/contracts/records/threads/threadCommand.ts'
import { removeWorktree } from '../git/worktrees.ts'
import type { HostContext } from '../hostContext.ts'
import type { Commit } from '../http/commandReceipts.ts'
import { HostError } from '../http/hostError.ts'
import { archiveThreads, deleteThreads } from './threadCommands.ts'

/** Deletes threads together with the worktree that only they use. */
export async function removeWorktreeGroup(
  host: HostContext,
  { projectId, worktreePath, threadIds }: ThreadCommandOf<'delete-worktree-group'>,
  commit: Commit,
): Promise<void> {
  const worktree = { projectId, worktreePath }
  if (!isOwnedBy(host, worktree, threadIds)) {
    throw new HostError(409, 'worktree_threads_changed', 'Another thread uses this worktree by now.')
  }
  commit(() => deleteThreads(host, threadIds))
  await removeFolder(host, worktree)
}

/** Archives or deletes many threads at once, on request with the worktrees that nobody else uses. */
export async function removeThreads(
  host: HostContext,
  { threadIds, action, removeOwnedWorktrees }: ThreadCommandOf<'remove-threads'>,
  commit: Commit,
): Promise<void> {
  if (action === 'archive') return commit(() => archiveThreads(host, threadIds))
  const worktrees = new Map<string, Worktree>()
  for (const id of removeOwnedWorktrees ? threadIds : []) {
    const { projectId, worktreePath } = host.catalog.thread(id) ?? {}
    if (!projectId || !worktreePath) continue
    const worktree = { projectId, worktreePath }
    if (isOwnedBy(host, worktree, threadIds)) worktrees.set(`${projectId} ${worktreePath}`, worktree)
  }
  commit(() => deleteThreads(host, threadIds))
  for (const worktree of worktrees.values()) await removeFolder(host, worktree)
}

type Worktree = { projectId: string; worktreePath: string }

function isOwnedBy(
  { catalog }: HostContext,
  { projectId, worktreePath }: Worktree,
  threadIds: readonly string[],
) {
  const users = catalog.threadsOf(projectId).filter((thread) => thread.worktreePath === worktreePath)
  return users.every(({ id }) => threadIds.includes(id))
}

async function removeFolder(
  { catalog, log }: HostContext,
  { projectId, worktreePath }: Worktree,
): Promise<void> {
  const project = catalog.project(projectId)
  if (!project) return
  try {
    const options = { path: worktreePath, force: true, deleteBranch: true }
    await removeWorktree(locationHostPath(project.location), options)
  } catch (error) {
    // The threads are gone as asked; a folder that stays harms nobody.
    log('threads', `A worktree could not be removed: ${error instanceof Error ? error.message : error}`)
  }
}
