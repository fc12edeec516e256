import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { checkFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * Migrates threads whose project is a subfolder of its repository. Earlier versions stored the root of the
 * worktree as their folder, so that their agents would work outside of the project.
 */
export async function moveToProjectPart({
  catalog,
  store,
}: Pick<HostContext, 'catalog' | 'store'>): Promise<void> {
  for (const project of catalog.projects()) {
    const places = new Set(catalog.threadsOf(project.id).flatMap(({ worktreePath }) => worktreePath ?? []))
    for (const place of places) {
      // Folders on an unreachable disk are migrated at a later start.
      if ((await checkFolder(locationHostPath(project.location))) !== 'there') break
      if ((await checkFolder(place)) !== 'there') continue
      const part = projectPartOf(place, project)
      if (part === place) continue
      store.transaction(() => {
        for (const thread of catalog.threadsOf(project.id))
          if (thread.worktreePath === place) catalog.saveThread({ ...thread, worktreePath: part })
      })
    }
  }
}

/**
 * Returns the folder in which an agent works on a project in a worktree. If the project is a subfolder of its
 * repository, that is the same subfolder of the worktree. If the given folder isn't the root of a worktree,
 * returns it unchanged.
 */
export function projectPartOf(worktree: string, { location }: Project): string {
  if (!existsSync(join(worktree, '.git'))) return worktree
  const place = join(worktree, partOfRepository(locationHostPath(location)))
  return existsSync(place) ? place : worktree
}

/**
 * Returns the path of a folder within its repository. Empty for the
 * repository's root, or without a repository.
 */
function partOfRepository(folder: string): string {
  if (!existsSync(folder)) return ''
  const start = realpathSync(folder)
  for (let root = start; ; root = dirname(root)) {
    if (existsSync(join(root, '.git'))) return relative(root, start)
    if (dirname(root) === root) return ''
  }
}
