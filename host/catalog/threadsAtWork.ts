/*
 * Pairs threads at work with the folders they work in, looking up projects in the catalog.
 */
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'

/** Returns the threads whose agents are working now, with their folders. */
export function threadsAtWork({ catalog }: Pick<HostContext, 'catalog'>): { id: string; folder: string }[] {
  return catalog
    .threads()
    .filter(isThreadAtWork)
    .flatMap(({ id, projectId, worktreePath }) => {
      const project = catalog.project(projectId)
      // A thread's own worktree takes precedence over its project's folder.
      const folder = worktreePath ?? (project && locationHostPath(project.location))
      // A thread with neither is left out.
      return folder === undefined ? [] : { id, folder }
    })
}
