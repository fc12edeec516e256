import { HostError } from '../http/hostError.ts'
import { git, gitSucceeds } from './git.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { snapshotFolder } from './snapshotFolder.ts'
import { leftInStashSentence, putChangesBack, setChangesAside, stillInStash } from './stash.ts'

/**
 * Brings the uncommitted changes of one checkout into another. Says whether they arrived; when they don't fit
 * there, both checkouts stay as they were.
 */
export async function carryChanges(
  from: string,
  to: string,
  { keepInSource }: { keepInSource: boolean },
): Promise<boolean> {
  return keepInSource ? copyChanges(from, to) : moveChanges(from, to)
}

async function copyChanges(from: string, to: string): Promise<boolean> {
  const { tree } = await snapshotFolder(from)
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

async function moveChanges(from: string, to: string): Promise<boolean> {
  const stash = await setChangesAside(from, 'Changes on their way to a worktree').catch(() => 'refused')
  if (stash === undefined) return true
  if (stash === 'refused') return false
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
