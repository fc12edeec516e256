import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadCommandOf } from '../../renderer/contracts/records/threads/threadCommand.ts'
import { refuseCandidateWorktrees } from '../experiments/experimentStore.ts'
import { isWorktreeOfUser } from '../git/ownWorktree.ts'
import { requireUnshared } from '../git/requireUnshared.ts'
import { retireWorktree } from '../git/retireWorktree.ts'
import type { HostContext } from '../hostContext.ts'
import type { Commit } from '../http/commandReceipts.ts'
import { HostError } from '../http/hostError.ts'
import { inBatches } from '../store/inBatches.ts'
import { archiveThreads, deleteThreads, refuseAgentsAtWork } from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'

type Worktree = { projectId: string; worktreePath: string }

/** Deletes threads together with the worktree that only they use. */
export async function removeWorktreeGroup(
  parts: ThreadParts,
  command: ThreadCommandOf<'delete-worktree-group'>,
  commit: Commit,
): Promise<void> {
  const { projectId, worktreePath, threadIds, unlessOfUser } = command
  refuseAgentsAtWork(parts.host, command, threadIds)
  if (unlessOfUser && (await isWorktreeOfUser(worktreePath)))
    throw new HostError(409, 'worktree_of_user', 'This worktree was created outside Quorvane.')
  const worktree = { projectId, worktreePath }
  if (!isOwnedBy(parts.host, worktree, threadIds)) {
    throw new HostError(409, 'worktree_threads_changed', 'Another thread is using this worktree now.')
  }
  await parts.threads.whileDeletingWorktrees([worktreePath], () =>
    deleteWithWorktrees(parts, command, [worktree], commit),
  )
}

/**
 * Archives or deletes many threads at once, optionally with the worktrees that the host has created for them
 * and no other thread uses.
 */
export async function removeThreads(
  parts: ThreadParts,
  command: ThreadCommandOf<'remove-threads'>,
  commit: Commit,
): Promise<void> {
  const { host } = parts
  const { threadIds, action, removeOwnedWorktrees } = command
  refuseAgentsAtWork(host, command, threadIds)
  if (action === 'archive') return commit(() => archiveThreads(host, threadIds))
  const worktrees = new Map<string, Worktree>()
  for (const id of removeOwnedWorktrees ? threadIds : []) {
    const { projectId, worktreePath } = host.catalog.thread(id) ?? {}
    if (!projectId || !worktreePath) continue
    const worktree = { projectId, worktreePath }
    const key = `${projectId} ${worktreePath}`
    if (
      !worktrees.has(key) &&
      isOwnedBy(host, worktree, threadIds) &&
      !(await isWorktreeOfUser(worktreePath))
    )
      worktrees.set(key, worktree)
  }
  const owned = [...worktrees.values()]
  await parts.threads.whileDeletingWorktrees(
    owned.map(({ worktreePath }) => worktreePath),
    () => deleteWithWorktrees(parts, command, owned, commit),
  )
}

/**
 * Deletes the worktrees first. If one can't be deleted, its threads stay, as
 * they are the user's only way back to it.
 */
async function deleteWithWorktrees(
  parts: ThreadParts,
  command: ThreadCommandOf<'delete-worktree-group' | 'remove-threads'>,
  worktrees: readonly Worktree[],
  commit: Commit,
): Promise<void> {
  const { host, feed } = parts
  const { threadIds } = command
  const gone: string[] = []
  refuseCandidateWorktrees(host, threadIds)
  const groups: { worktree: Worktree; users: Thread[] }[] = []
  for (const worktree of worktrees) {
    groups.push({ worktree, users: await requireOwnWorktree(host, worktree, threadIds) })
  }
  try {
    for (const { worktree, users } of groups) {
      await removeFolder(parts, worktree, users)
      gone.push(...users.map(({ id }) => id))
    }
    feed.flush()
    const remove = (ids: readonly string[]) => {
      // Somebody may have written there by now. Threads whose worktree is gone can't be kept, though.
      const others = ids.filter((id) => !gone.includes(id))
      refuseAgentsAtWork(host, command, others)
      deleteThreads(host, ids)
    }
    const last = await inBatches(host.store, threadIds, remove)
    commit(() => remove(last))
  } catch (error) {
    feed.flush()
    host.store.transaction(() => deleteThreads(host, gone))
    host.events.publish({ type: 'remote-threads-changed' })
    throw error
  }
}

/**
 * Returns the threads that lose their folder with the worktree. Throws if a project, or a thread that isn't
 * being removed, uses it as well.
 */
async function requireOwnWorktree(
  host: HostContext,
  worktree: Worktree,
  threadIds: readonly string[],
): Promise<Thread[]> {
  const users = usersOf(host, worktree)
  const project = host.catalog.project(worktree.projectId)
  if (!project) return users
  const inside = await requireUnshared(host, {
    folder: locationHostPath(project.location),
    path: worktree.worktreePath,
    goesAlong: ({ id }) => threadIds.includes(id),
  })
  return [...users, ...inside.filter(({ id }) => users.every((user) => user.id !== id))]
}

async function removeFolder(
  { host, threads }: ThreadParts,
  { projectId, worktreePath }: Worktree,
  users: readonly Thread[],
): Promise<void> {
  const project = host.catalog.project(projectId)
  if (!project) return
  // Close the agents first. They would keep writing to the worktree, and on Windows they lock its folder.
  await Promise.all(users.map(({ id }) => threads.close(id)))
  await retireWorktree(locationHostPath(project.location), {
    path: worktreePath,
    cleanupScript: project.scripts?.cleanupScript,
    windowsShellPath: host.settings.read().windowsInternalShellPath,
    onCleanupFailed: () => host.events.notify({ type: 'worktree-cleanup-failed', projectName: project.name }),
    onBranchKept: (branch, submodule) =>
      host.events.notify({ type: 'worktree-branch-kept', branch, submodule }),
    onFilesLeft: (folder) => host.events.notify({ type: 'worktree-files-left', folder }),
  })
  host.signals.filesChanged(project.location)
}

function usersOf({ catalog }: HostContext, { projectId, worktreePath }: Worktree): Thread[] {
  return catalog.threadsOf(projectId).filter((thread) => thread.worktreePath === worktreePath)
}

function isOwnedBy(host: HostContext, worktree: Worktree, threadIds: readonly string[]): boolean {
  return usersOf(host, worktree).every(({ id }) => threadIds.includes(id))
}
