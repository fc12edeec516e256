import { lookAt } from '../files/silentFolders.ts'
import { git, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { isFolderDeleted } from './isFolderDeleted.ts'

/**
 * Runs a command that needs a branch for itself: to check it out, or to delete it. To git a branch also belongs to a
 * worktree whose folder was deleted by hand, until it is told that this has gone.
 */
export async function takeBranch(folder: string, args: readonly string[]): Promise<void> {
  try {
    await git(folder, args)
  } catch (error) {
    const [, elsewhere, holder = elsewhere] = (error instanceof GitFailure && HELD.exec(error.printed)) || []
    if (holder === undefined || (await lookAt(holder)) !== 'missing' || !isFolderDeleted(holder)) throw error
    // Not all that are missing: some may be on a disk that is only unplugged.
    await runGit(folder, ['worktree', 'remove', '--force', '--', holder])
    await git(folder, args)
  }
}

/** Versions of git word it differently. The last is said of one that is to come back to its place. */
const HELD = /(?:checked out|used by worktree) at '(.+)'|'(.+)' is a missing but already registered/
