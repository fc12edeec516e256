import { join } from 'node:path'
import { HostError } from '../http/hostError.ts'
import { git, gitSucceeds, LITERAL } from './git.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { snapshotFolder } from './snapshotFolder.ts'
import { pathBytes } from './pathBytes.ts'
import { stashChanges, stillInStash } from './stash.ts'
import { allBut, headTreeWithFolder, listDifferent, only, partOfStash, reduceStash } from './stashParts.ts'
import { leftInStashSentence, unstashChanges } from './unstash.ts'

type Options = {
  keepInSource: boolean
  /**
   * The project's subfolder, if the project is only a part of its repository. Changes outside aren't moved,
   * because the user doesn't see them, and somebody else may be working on them.
   */
  part?: string | undefined
}

/**
 * Brings the uncommitted changes of one checkout into another. Returns whether that succeeded. If the changes
 * don't apply there, both checkouts stay as they were.
 */
export async function carryChanges(
  from: string,
  to: string,
  { keepInSource, part = '' }: Options,
): Promise<boolean> {
  return keepInSource ? copyChanges(from, to, part) : moveChanges(from, to, part)
}

async function copyChanges(from: string, to: string, part: string): Promise<boolean> {
  const snapshot = await snapshotFolder(join(from, part))
  // The snapshot also contains staged changes from outside this subfolder, so leave them out.
  const tree = part === '' ? snapshot.tree : await headTreeWithFolder(from, snapshot.tree, part)
  const commit = await git(
    from,
    ['commit-tree', tree, '-p', 'HEAD', '-m', 'Changes on their way to a worktree'],
    {
      env: OWN_IDENTITY,
    },
  )
  if (!(await gitSucceeds(to, ['cherry-pick', '--no-commit', commit.trim()]))) {
    await clear(to)
    return false
  }
  // Cherry-pick stages the changes, but the user hasn't chosen them for a commit yet, so unstage them.
  await git(to, ['reset', '--quiet'])
  return true
}

async function moveChanges(from: string, to: string, part: string): Promise<boolean> {
  const status = [LITERAL, 'status', '--porcelain', '--untracked-files=normal', '--', part]
  if (part !== '' && (await git(from, status)) === '') return true
  const all = await stashChanges(from, 'Changes on their way to a worktree').catch(() => 'refused')
  if (all === undefined) return true
  if (all === 'refused') return false
  const stash = part === '' ? all : await limitStashToFolder(from, all, part).catch(() => all)
  if ((await unstashChanges(to, stash)).stashReapplied) return true
  const { stashReapplied, leftInStash } = await unstashChanges(from, stash)
  await clear(to)
  if (stashReapplied) return false
  // The changes couldn't be restored in the checkout from which they were taken, because its files have
  // changed since then. Tell the user in which stash to find them.
  const sentence = leftInStash ? leftInStashSentence(leftInStash) : stillInStash(stash)
  throw new HostError(409, 'stash_preserved', sentence)
}

/**
 * Reduces a stash to the changes in one folder, and restores all other changes in the checkout. `git stash`
 * can stash a single folder itself, but not if the folder contains other repositories. Returns the new stash,
 * or the original one if the other changes can't be restored.
 */
async function limitStashToFolder(folder: string, stash: string, part: string): Promise<string> {
  const isOutside = (path: string) => !path.startsWith(`${pathBytes(part).replace(/\/$/, '')}/`)
  const hasOthers = async (commit: string) =>
    (await listDifferent(folder, `${stash}^1`, commit)).some(isOutside)
  if (!(await hasOthers(stash)) && !(await hasOthers(`${stash}^2`))) return stash
  // Restore the changes outside the folder first, since somebody may be working on them.
  const others = await partOfStash(folder, stash, allBut([pathBytes(part)]))
  if (!(await unstashChanges(folder, others)).stashReapplied) return stash
  return reduceStash(folder, stash, only([pathBytes(part)]))
}

/**
 * Discards everything in a checkout. Only use it for one that was just created, without any work of the user.
 */
async function clear(folder: string): Promise<void> {
  await git(folder, ['reset', '--hard', '--quiet'])
  await git(folder, ['clean', '--force', '-d', '--quiet'])
}
