import { join } from 'node:path'
import { HostError } from '../http/hostError.ts'
import { git, gitSucceeds, LITERAL } from './git.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { snapshotFolder } from './snapshotFolder.ts'
import {
  keepOnlyPart,
  leftInStashSentence,
  putChangesBack,
  setChangesAside,
  stillInStash,
  takeOnlyPart,
} from './stash.ts'

type Options = {
  keepInSource: boolean
  /**
   * The folder of the checkout whose changes are wanted. Those beside a project that is a part of its repository are nowhere
   * to be seen there, and somebody may be at work on them.
   */
  part?: string | undefined
}

/**
 * Brings the uncommitted changes of one checkout into another. Says whether they arrived; when they don't fit
 * there, both checkouts stay as they were.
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
  // What is staged beside the part is in it, too.
  const tree = part === '' ? snapshot.tree : await takeOnlyPart(from, snapshot.tree, part)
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
  // The changes were not ready to be committed there either.
  await git(to, ['reset', '--quiet'])
  return true
}

async function moveChanges(from: string, to: string, part: string): Promise<boolean> {
  const status = [LITERAL, 'status', '--porcelain', '--untracked-files=normal', '--', part]
  if (part !== '' && (await git(from, status)) === '') return true
  const all = await setChangesAside(from, 'Changes on their way to a worktree').catch(() => 'refused')
  if (all === undefined) return true
  if (all === 'refused') return false
  const stash = part === '' ? all : await keepOnlyPart(from, all, part).catch(() => all)
  if ((await putChangesBack(to, stash)).stashReapplied) return true
  const { stashReapplied, leftInStash } = await putChangesBack(from, stash)
  await clear(to)
  if (stashReapplied) return false
  // Somebody has gone on there meanwhile.
  const sentence = leftInStash ? leftInStashSentence(leftInStash) : stillInStash(stash)
  throw new HostError(409, 'stash_preserved', sentence)
}

/** Only for a checkout that was made a moment ago and holds nothing of the user yet. */
async function clear(folder: string): Promise<void> {
  await git(folder, ['reset', '--hard', '--quiet'])
  await git(folder, ['clean', '--force', '-d', '--quiet'])
}
