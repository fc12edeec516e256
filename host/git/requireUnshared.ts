import { realpath } from 'node:fs/promises'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { isInside } from '../files/projectPath.ts'
import { lookAtAll, requireAnswer } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { findWorktree } from './worktrees.ts'

/**
 * Before a worktree goes. All of it does, though a project may be only a part of its repository: threads of another project
 * may work in another part, and it may have been opened as a project itself. Answers the threads that go along.
 */
export async function requireUnshared(
  { catalog }: HostContext,
  { folder, path, goesAlong }: { folder: string; path: string; goesAlong: (thread: Thread) => boolean },
): Promise<Thread[]> {
  const worktree = (await requireAnswer(path)) === 'there' ? await findWorktree(folder, path) : undefined
  if (!worktree || worktree.isMain) return []
  const root = await realpath(worktree.root)
  const found = await lookAtAll([
    ...catalog.projects().map(({ location }) => locationHostPath(location)),
    ...catalog.threads().flatMap(({ worktreePath }) => worktreePath ?? []),
  ])
  // Users may have opened a folder by a link. Of one that doesn't answer, its name has to do.
  const isThere = async (place: string) =>
    isInside(root, found.get(place) === 'there' ? await realpath(place).catch(() => place) : place)

  for (const { name, location } of catalog.projects()) {
    if (!(await isThere(locationHostPath(location)))) continue
    throw new HostError(409, 'worktree_shared', `The project "${name}" lies in this worktree.`)
  }
  const threads: Thread[] = []
  for (const thread of catalog.threads()) {
    if (thread.worktreePath === undefined || !(await isThere(thread.worktreePath))) continue
    if (!goesAlong(thread)) {
      const name = catalog.project(thread.projectId)?.name ?? ''
      throw new HostError(
        409,
        'worktree_shared',
        `A thread of the project "${name}" uses this worktree, too.`,
      )
    }
    threads.push(thread)
  }
  return threads
}
