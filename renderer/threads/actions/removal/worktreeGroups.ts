import { projectLocationPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { isSideChatThread } from '../../../state/app/sideChats.ts'
import { threadWorktreeKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

/** The threads that work in one worktree. */
export type WorktreeGroup = { projectId: string; worktreePath: string; threadIds: string[] }

/**
 * Returns all threads that work in a worktree. Includes those that no list shows, such as archived ones,
 * because a host keeps a worktree that any thread still uses. Without a path, returns the threads in the
 * project's own folder.
 */
export function threadsInWorktree(
  threads: readonly Thread[],
  projectId: string,
  worktreePath: string | undefined,
): Thread[] {
  return threads.filter((thread) => thread.projectId === projectId && thread.worktreePath === worktreePath)
}

/**
 * Adds the side chats of the removed threads, which no list shows. They end together with those threads, so
 * they don't count as still using a worktree.
 */
export function withSideChats(removed: readonly Thread[], threads: readonly Thread[]): Thread[] {
  const removedIds = new Set(removed.map(({ id }) => id))
  const isGoingAlong = ({ id, parentThreadId = '' }: Thread) =>
    !removedIds.has(id) && removedIds.has(parentThreadId) && isSideChatThread(id)
  return [...removed, ...threads.filter(isGoingAlong)]
}

/**
 * Whether the thread has a worktree that may be deleted with it. Those that the user has created, for example
 * with `git worktree add`, are left alone.
 */
export function hasOwnWorktree({ projectId, worktreePath }: Thread): boolean {
  const worktrees = useGitStatusStore.getState().worktrees[projectId]
  return Boolean(worktreePath) && worktrees?.find(({ path }) => path === worktreePath)?.isOwn !== false
}

/** The worktrees to delete with these threads, because no other thread uses them. */
export function worktreeGroupsCoveredBy(
  removed: readonly Thread[],
  threads: readonly Thread[],
): WorktreeGroup[] {
  const removedIds = new Set(removed.map(({ id }) => id))
  const groups = new Map<string, WorktreeGroup>()
  for (const thread of removed) {
    const { projectId, worktreePath } = thread
    if (!worktreePath || !hasOwnWorktree(thread)) continue
    const key = JSON.stringify([projectId, worktreePath])
    if (groups.has(key)) continue
    const threadIds = threadsInWorktree(threads, projectId, worktreePath).map(({ id }) => id)
    groups.set(key, { projectId, worktreePath, threadIds })
  }
  return [...groups.values()].filter(
    ({ threadIds }) => threadIds.length > 0 && threadIds.every((id) => removedIds.has(id)),
  )
}

/** Whether the thread has a worktree in which no other thread is still open. */
export function isLastOpenInWorktree(thread: Thread, threads: readonly Thread[]): boolean {
  const key = threadWorktreeKey(thread)
  const isOpenThere = (other: Thread) =>
    other.id !== thread.id && threadWorktreeKey(other) === key && !other.done && !other.archived
  return key !== undefined && !threads.some(isOpenThere)
}

/**
 * Whether the worktree can be deleted with the thread. False if the user has created it. Also false if another
 * thread or project uses the worktree or a folder in it, because the host would then keep it.
 */
export function isOnlyThreadOnWorktree(
  { threads, projects }: { threads: readonly Thread[]; projects: readonly Project[] },
  threadId: string,
  worktreePath: string,
): boolean {
  const own = threads.find(({ id }) => id === threadId)
  const going = new Set(own && withSideChats([own], threads))
  const isThere = (path = '') =>
    path === worktreePath || ['/', '\\'].some((separator) => path.startsWith(worktreePath + separator))
  // Compare the hosts, too, because another machine may have a worktree with the same path.
  const isElsewhere = ({ remoteServerId }: Thread | Project) => remoteServerId !== own?.remoteServerId
  return (
    own !== undefined &&
    hasOwnWorktree(own) &&
    threads.every((other) => going.has(other) || !isThere(other.worktreePath) || isElsewhere(other)) &&
    projects.every((project) => !isThere(projectLocationPath(project.location)) || isElsewhere(project))
  )
}
