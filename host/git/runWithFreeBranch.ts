import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { checkFolder } from '../files/silentFolders.ts'
import { git, gitSucceeds } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { hookFailure } from './hookFailure.ts'
import { isFolderDeleted } from './isFolderDeleted.ts'
import { currentBranch } from './readHead.ts'
import { findCheckout } from './repository.ts'

let notify: (failure: { folder: string; output: string }) => void = () => undefined

/** Sets the function that notifies the user of a failed post-checkout hook. */
export function onCheckoutHookFailed(listener: typeof notify): void {
  notify = listener
}

/**
 * Runs a command that needs a branch for itself, to check it out or delete it. If Git still reserves the
 * branch for a worktree whose folder was deleted by hand, that worktree is removed first.
 */
export async function runWithFreeBranch(folder: string, args: readonly string[]): Promise<void> {
  const before = await currentBranch(folder)
  const newPlace = args.includes('worktree') ? args[args.indexOf('--') + 1] : undefined
  const isFree = newPlace !== undefined && !existsSync(newPlace)
  try {
    await git(folder, args)
  } catch (error) {
    if (!(error instanceof GitFailure)) throw error
    const isSwitched = before !== args.at(-1) && (await currentBranch(folder)) === args.at(-1)
    if ((isFree || isSwitched) && (await hasOnlyHookFailed(newPlace ?? folder, error))) return
    const [, elsewhere, holder = elsewhere] = HELD.exec(error.printed) ?? []
    if (holder === undefined || (await checkFolder(holder)) !== 'missing' || !isFolderDeleted(holder))
      throw error
    // Other missing worktrees may be on a disk that is only unplugged, so keep them in Git's list.
    if (!(await gitSucceeds(folder, ['worktree', 'remove', '--force', '--', holder]))) throw error
    await runWithFreeBranch(folder, args)
  }
}

/**
 * Whether a checkout is complete although Git has failed. Git runs the post-checkout hook last, and
 * exits with the hook's code. Git LFS installs such a hook, which fails if LFS itself is missing.
 * Notifies the user of the failure.
 */
async function hasOnlyHookFailed(place: string, failure: GitFailure): Promise<boolean> {
  const made = await findCheckout(place)
  // Git writes the index after all files, so without an index, the checkout is incomplete.
  if (!made || !existsSync(join(made.gitDir, 'index'))) return false
  if (!(await hookFailure(place, failure, ['post-checkout']))) return false
  notify({ folder: place, output: failure.printed })
  return true
}

/**
 * Matches the errors of several Git versions about a branch that a worktree uses. The last one appears if a
 * missing worktree is to be created again in the same place.
 */
const HELD = /(?:checked out|used by worktree) at '(.+)'|'(.+)' is a missing but already registered/
