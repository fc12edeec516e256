import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { lookAt } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * A project may be a part of its repository, and is then that part of each worktree. Threads of earlier versions have the
 * whole worktree as their place, so that their agents would work beside the project.
 */
export async function moveToProjectPart({
  catalog,
  store,
}: Pick<HostContext, 'catalog' | 'store'>): Promise<void> {
  for (const project of catalog.projects()) {
    const places = new Set(catalog.threadsOf(project.id).flatMap(({ worktreePath }) => worktreePath ?? []))
    for (const place of places) {
      // The next start finds those on a disk that is out of reach.
      if ((await lookAt(locationHostPath(project.location))) !== 'there') break
      if ((await lookAt(place)) !== 'there') continue
      const part = projectPartOf(place, project)
      if (part === place) continue
      store.transaction(() => {
        for (const thread of catalog.threadsOf(project.id))
          if (thread.worktreePath === place) catalog.saveThread({ ...thread, worktreePath: part })
      })
    }
  }
}

/** Where a project is in a worktree: the same folder, unless that is a whole worktree of which the project is a part. */
export function projectPartOf(worktree: string, { location }: Project): string {
  if (!existsSync(join(worktree, '.git'))) return worktree
  const place = join(worktree, partOfRepository(locationHostPath(location)))
  return existsSync(place) ? place : worktree
}

/** Empty for a folder that is a whole repository, or in none. */
function partOfRepository(folder: string): string {
  if (!existsSync(folder)) return ''
  const start = realpathSync(folder)
  for (let root = start; ; root = dirname(root)) {
    if (existsSync(join(root, '.git'))) return relative(root, start)
    if (dirname(root) === root) return ''
  }
}
