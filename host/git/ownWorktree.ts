import { existsSync } from 'node:fs'
import { stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { currentBranch } from './readHead.ts'
import { findRepository, MAX_GIT_FILE_BYTES, type Repository, requireRepository } from './repository.ts'
import { readBranchNote } from './worktreeOwner.ts'

/**
 * The name of an empty file in a worktree's Git folder. Git deletes it together with the worktree, so it can't
 * be left for another one in the same place.
 */
const MARK = 'quorvane'

/** Marks a worktree as created by the host. */
export async function markOwnWorktree(root: string): Promise<void> {
  await writeFile(join((await requireRepository(root)).gitDir, MARK), '')
}

/**
 * Whether the user has created this worktree, for example with `git worktree add`, so that it must not be
 * deleted together with its threads. False if its folder is missing.
 */
export async function isWorktreeOfUser(folder: string): Promise<boolean> {
  // If the folder is missing, Git could find the project's own checkout in a parent folder.
  if (!(await stat(folder).catch(() => undefined))) return false
  const repository = await findRepository(folder)
  if (!repository || existsSync(join(repository.gitDir, MARK))) return false
  return !(await isOfEarlierVersion(repository))
}

const AT_ONCE_MS = 10_000

/**
 * Whether an earlier version of the host has created the worktree, which left no mark: either in its usual
 * folder, or together with a branch on which it left a note. If the branch is older than the worktree, the user
 * may have checked it out again.
 */
async function isOfEarlierVersion({ root, gitDir, commonDir }: Repository): Promise<boolean> {
  if (root.includes(join('.quorvane', 'worktrees'))) return true
  const branch = await currentBranch(root)
  if (branch === '' || !(await readBranchNote(root, branch, 'source'))) return false
  // Git only writes this file when it creates a worktree.
  const created = await stat(join(gitDir, 'commondir')).catch(() => undefined)
  const log = await readForeignText(join(commonDir, 'logs/refs/heads', branch), MAX_GIT_FILE_BYTES).catch(
    () => '',
  )
  const [, seconds] = /> (\d+) /.exec(log) ?? []
  return created !== undefined && Math.abs(created.mtimeMs - Number(seconds) * 1000) < AT_ONCE_MS
}
