import { realpath } from 'node:fs/promises'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { isInside } from '../files/projectPath.ts'
import { checkFolders, requireReachableFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { findWorktree } from './worktrees.ts'

/**
 * Throws if a worktree that is about to be removed is used by others. A project may be only a part of its
 * repository, but the whole worktree is removed. Threads of another project may use another part of it, or
 * the worktree may have been opened as a project itself. Returns the threads in the worktree, all of which
 * `goesAlong` has accepted.
 */
export async function requireUnshared(
  { catalog }: HostContext,
  { folder, path, goesAlong }: { folder: string; path: string; goesAlong: (thread: Thread) => boolean },
): Promise<Thread[]> {
  const worktree =
    (await requireReachableFolder(path)) === 'there' ? await findWorktree(folder, path) : undefined
  if (!worktree || worktree.isMain) return []
  const root = await realpath(worktree.root)
  const found = await checkFolders([
    ...catalog.projects().map(({ location }) => locationHostPath(location)),
    ...catalog.threads().flatMap(({ worktreePath }) => worktreePath ?? []),
  ])
  // Compare real paths, since users may have opened a folder through a link. If a folder doesn't respond,
  // compare its path as it is.
  const isThere = async (place: string) =>
    isInside(root, found.get(place) === 'there' ? await realpath(place).catch(() => place) : place)

  for (const { name, location } of catalog.projects()) {
    if (!(await isThere(locationHostPath(location)))) continue
    throw new HostError(409, 'worktree_shared', `The project "${name}" is inside this worktree.`)
  }
  const threads: Thread[] = []
  for (const thread of catalog.threads()) {
    if (thread.worktreePath === undefined || !(await isThere(thread.worktreePath))) continue
    if (!goesAlong(thread)) {
      const name = catalog.project(thread.projectId)?.name ?? ''
      throw new HostError(
        409,
        'worktree_shared',
        `A thread of the project "${name}" also uses this worktree.`,
      )
    }
    threads.push(thread)
  }
  return threads
}
