import { createKeyedQueue } from '../keyedQueue.ts'
import { git, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { currentBranch } from './readHead.ts'
import { requireRepository } from './repository.ts'
import { unfinishedCommand } from './unfinished.ts'

/**
 * Runs changes to the list of stashes one after another, since all worktrees of a repository
 * share it. Must not be nested.
 */
const inStashQueue = createKeyedQueue()
const changeStashes = async <T>(folder: string, work: () => Promise<T>): Promise<T> =>
  inStashQueue((await requireRepository(folder)).commonDir, work)

/** The start of a stash's message if its changes are to be restored after a merge. */
export const BEFORE_MERGE = 'Changes before merging'

/**
 * Returns the stash that was created for the merge in progress. The client that started the merge may have
 * been reloaded since, and other clients don't have the stash's id.
 */
export async function findWaitingStash(folder: string): Promise<string | undefined> {
  if ((await unfinishedCommand(folder)) !== 'merge') return undefined
  const head = (await git(folder, ['rev-parse', 'HEAD'])).trim()
  const starts = stashStarts(await currentBranch(folder)).map((start) => `${start}${BEFORE_MERGE} `)
  const stashes = await listStashes(folder, '%H %P %s')
  // Look for a stash that was created on the current commit: until the merge is committed, the branch stays
  // on the commit on which the changes were stashed.
  const waiting = stashes.find(
    (line) => line.split(' ')[1] === head && starts.some((start) => line.includes(start)),
  )
  return waiting?.split(' ')[0]
}

/** Newest first. */
export const listStashes = async (folder: string, format = '%H'): Promise<string[]> =>
  (await git(folder, ['stash', 'list', `--format=${format}`])).split('\n').filter(Boolean)

/**
 * Returns how Git starts the message of a stash. Before version 2.36, it omits everything up to the last
 * slash in the branch's name.
 */
const stashStarts = (branch: string) =>
  branch === ''
    ? ['On (no branch): ']
    : [`On ${branch}: `, `On ${branch.slice(branch.lastIndexOf('/') + 1)}: `]

/**
 * Finds a stash of this branch that isn't in the earlier list `before`. Worktrees are on different branches,
 * but share the list of stashes.
 */
export async function findNewStash(
  folder: string,
  { branch, before, message }: { branch: string; before: readonly string[]; message: RegExp },
): Promise<string | undefined> {
  const starts = stashStarts(branch)
  for (const line of await listStashes(folder, '%H %s')) {
    const at = line.indexOf(' ')
    const [stash, subject] = [line.slice(0, at), line.slice(at + 1)]
    const start = starts.find((candidate) => subject.startsWith(candidate))
    if (start && !before.includes(stash) && message.test(subject.slice(start.length))) return stash
  }
  return undefined
}

/**
 * Finds the stash that caused the current conflicts when it was restored. A squash merge causes the same kind
 * of conflicts, but has no stash.
 */
export async function findConflictingStash(folder: string): Promise<string | undefined> {
  const versions = new Map<string, Record<string, string>>()
  const listed = await git(folder, ['ls-files', '--unmerged', '-z', '--', ':/'])
  const entries = listed.split('\0').filter(Boolean)
  for (const entry of entries) {
    const [, id = '', side = '', path = ''] = /^\d+ (\w+) (\d)\t(.+)$/s.exec(entry) ?? []
    versions.set(path, { ...versions.get(path), [side]: id })
  }
  // If a file has become a link in the stash, Git lists the link without the file's former version.
  const changes = [...versions.values()].map(
    ({ 3: to, 1: from = to ? String.raw`\w+` : '0+' }) => `${from} ${to ?? '0+'}`,
  )
  const pattern = new RegExp(` (${changes.join('|')}) `)
  for (const stash of await listStashes(folder)) {
    const args = ['diff-tree', '-r', '-z', '--no-renames', '--no-abbrev', `${stash}^1`, stash]
    if (pattern.test(await git(folder, args))) return stash
  }
  return undefined
}

/**
 * Whether the stash still exists. Git can find its commit even after it was
 * dropped, and would apply it again.
 */
export const isStashed = async (folder: string, stash: string): Promise<boolean> =>
  (await listStashes(folder)).includes(stash)

const store = (folder: string, message: string, stash: string) =>
  git(folder, ['stash', 'store', '--quiet', '--message', message, stash])

export const storeStash = (folder: string, message: string, stash: string) =>
  changeStashes(folder, () => store(folder, message, stash))

const DROP_ATTEMPTS = 5

/**
 * Drops a stash. Git only accepts its position in the list, which changes whenever an agent stashes
 * something. If another stash was dropped instead, it is stored again.
 */
export const dropStash = (folder: string, stash: string): Promise<void> =>
  changeStashes(folder, async () => {
    for (let attempt = 1; attempt <= DROP_ATTEMPTS; attempt += 1) {
      const position = (await listStashes(folder)).indexOf(stash)
      if (position < 0) return
      const args = ['stash', 'drop', `stash@{${position}}`]
      const result = await runGit(folder, args)
      // Git also fails if another process has just removed a stash, so that the position no longer exists. So
      // only give up after several attempts.
      if (result.exitCode !== 0 && attempt === DROP_ATTEMPTS) throw new GitFailure(args, result)
      const dropped = /\(([0-9a-f]{40,})\)\s*$/.exec(result.output.toString())?.[1]
      if (dropped === stash) return
      if (dropped === undefined) continue
      await store(folder, (await git(folder, ['log', '-1', '--format=%s', dropped])).trim(), dropped)
    }
  })
