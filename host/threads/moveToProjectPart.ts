import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * A project may be a part of its repository, and is then that part of each worktree. Threads of earlier versions have the
 * whole worktree as their place, so that their agents would work beside the project.
 */
export function moveToProjectPart({ catalog, store }: Pick<HostContext, 'catalog' | 'store'>): void {
  store.transaction(() => {
    for (const { id, location } of catalog.projects()) {
      const inWorktrees = catalog.threadsOf(id).filter(({ worktreePath }) => worktreePath)
      const part = inWorktrees.length > 0 ? partOfRepository(locationHostPath(location)) : ''
      if (part === '') continue
      for (const thread of inWorktrees) {
        const place = join(thread.worktreePath!, part)
        const isWhole = existsSync(join(thread.worktreePath!, '.git'))
        if (isWhole && existsSync(place)) catalog.saveThread({ ...thread, worktreePath: place })
      }
    }
  })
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
