import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findRepository, requireRepository } from './repository.ts'

/**
 * The name of an empty file in a worktree's Git folder. Git deletes it together with the worktree, so it can't
 * be left for another one in the same place.
 */
const MARK = 'quorvane'

/** Notes that the host has created this worktree. */
export async function markOwnWorktree(root: string): Promise<void> {
  await writeFile(join((await requireRepository(root)).gitDir, MARK), '')
}

/** Whether the host has created this worktree, so that it may be deleted with its last thread. */
export async function isOwnWorktree(folder: string): Promise<boolean> {
  const repository = await findRepository(folder)
  if (!repository) return false
  // Earlier versions left no mark. Their worktrees are usually in this folder.
  return existsSync(join(repository.gitDir, MARK)) || repository.root.includes(join('.quorvane', 'worktrees'))
}
