import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { decodeLines } from '../files/textEncoding.ts'
import { HostError } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import { ANY_LINE_ENDS } from './addNewFiles.ts'
import { FROM_INPUT } from './changes.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { currentBranch } from './readHead.ts'
import { requireRepository } from './repository.ts'
import { keepCommit } from './safetyCopies.ts'
import { PROGRAMS_HELD } from './repositoryPrograms.ts'
import { changesBetween, refuseToOverwrite, restoreFiles } from './restoreFiles.ts'
import { snapshotFolder, withPrivateIndex } from './snapshotFolder.ts'
import { listConflicts, unfinishedCommand } from './unfinished.ts'

/* Clients find the translations of these sentences by their exact text. */
export const STASH_CONFLICTS =
  'Your stashed changes conflict with the pulled ones. Resolve the conflicts to finish.'
/**
 * Explains how to restore a stash. The command names the stash by its commit, because all worktrees share one
 * list of stashes, and the newest may be another agent's.
 */
export function stillInStash(stash: string): string {
  const command = `git stash apply ${stash}`
  return `Your local changes are still in the stash. Run ${command} in a terminal to get them back.`
}

export type StashOutcome = {
  stashReapplied?: boolean
  reapplyConflicting?: boolean
  stashPreserved?: boolean
  /**
   * The full id of the stash that still contains the changes. If a short id has no letters, Git interprets
   * it as a position in the list.
   */
  keptStash?: string
  /**
   * Files that others have changed after the stash was created. The user's changes to these files are still
   * in the stash. Changes to all other files are restored.
   */
  leftInStash?: string[]
}

/**
 * Runs changes to the list of stashes one after another, since all worktrees of a repository
 * share it. Must not be nested.
 */
const inStashQueue = createKeyedQueue()
const changeStashes = async <T>(folder: string, work: () => Promise<T>): Promise<T> =>
  inStashQueue((await requireRepository(folder)).commonDir, work)

/**
 * Stashes all local changes, including new files. Returns the stash's commit, or
 * undefined if there were no changes.
 *
 * `git stash` would clear the folder with a hard reset. That also deletes what no stash contains: changes to
 * files that Git was told to ignore, and everything in a folder that has replaced a tracked file. This
 * function only removes what was stored, and Git refuses to remove files that were written meanwhile.
 */
export async function stashChanges(folder: string, message: string): Promise<string | undefined> {
  // Refuse to stash during a merge, because the merge's commit would lose its second parent.
  if ((await unfinishedCommand(folder)) || (await hasConflicts(folder))) {
    throw new HostError(
      409,
      'merge_unfinished',
      'A merge, rebase or the like is not finished here. Finish or abort it first.',
    )
  }
  const { root } = await requireRepository(folder)
  const changes = await recordChanges(root).catch((error: unknown) => Promise.reject(refusal(error)))
  if (!changes) return undefined
  const { base, staged, tree } = changes
  const subject = `On ${(await currentBranch(root)) || '(no branch)'}: ${message}`
  const announced = await listAnnounced(root)
  const ofIndex = ['commit-tree', staged, '-p', base, '-m', `index on ${subject.slice(3)}`, ...announced]
  const index = (await git(root, ofIndex, { env: OWN_IDENTITY })).trim()
  const stash = await commitStash(root, { tree, base, staged: index, message: subject })
  await storeStash(root, subject, stash)
  try {
    await git(root, ['read-tree', '-m', '-i', tree])
    // Refresh the index, so that Git knows the state of the files that were stashed. It then doesn't remove a
    // file that was changed afterwards.
    await runGit(root, REFRESH)
    await git(root, moveTo(tree, base))
    await requireGone(root, base, tree)
  } catch (error) {
    if (!(await giveBack(root, changes))) throw new HostError(409, 'stash_preserved', stillInStash(stash))
    await announceAgain(root, stash)
    await dropStash(root, stash)
    throw refusal(error)
  }
  return stash
}

/**
 * Returns an option for `git commit-tree` with the names of files that were announced with `git add
 * --intent-to-add`. Git's trees can't contain these, so they are stored in the message of the stash's second
 * commit. The names are encoded, since they may contain any bytes.
 */
async function listAnnounced(root: string): Promise<string[]> {
  const { output } = await runGit(root, ['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z'])
  return output.length === 0 ? [] : ['-m', output.toString('base64')]
}

/**
 * Runs `git add --intent-to-add` again for the files that were announced this way before the stash, if they
 * are in the folder. Otherwise, they would be untracked.
 */
async function announceAgain(folder: string, stash: string): Promise<void> {
  const names = (await runGit(folder, ['log', '-1', '--format=%b', `${stash}^2`])).output.toString()
  if (!names.trim()) return
  const { root } = await requireRepository(folder)
  const paths = Buffer.from(names, 'base64').toString().split('\0').filter(Boolean)
  const untracked = await runGit(root, [LITERAL, 'ls-files', '--others', '-z', '--', ...paths])
  const args = [LITERAL, 'add', '--intent-to-add', '--force', ...FROM_INPUT]
  if (untracked.output.length > 0) await runGit(root, args, { input: untracked.output })
}

/** `-q` would hide that another process has locked the index, and the command wouldn't be retried. */
const REFRESH = ['update-index', '--refresh']

/** Changes the folder and its index from one tree to another. If Git refuses, nothing is changed. */
const moveTo = (from: string, to: string) => ['read-tree', '-m', '-u', '--no-recurse-submodules', from, to]

const notSetAside = (reason: string) =>
  new HostError(422, 'stash_failed', `Your changes could not be set aside. ${reason}`)

const refusal = (error: unknown) => (error instanceof GitFailure ? notSetAside(error.printed) : error)

type Recorded = { base: string; staged: string; tree: string }

/** Stores the folder's files and its staged changes as trees. Returns undefined if nothing has changed. */
async function recordChanges(root: string): Promise<Recorded | undefined> {
  const base = (await git(root, ['rev-parse', '--verify', 'HEAD^{commit}'])).trim()
  const staged = (await git(root, ['write-tree'])).trim()
  const tree = await withPrivateIndex(root, (env) => writeFilesTree(root, base, env))
  const isSame = (other: string) => gitSucceeds(root, ['diff', '--quiet', '--ignore-submodules', base, other])
  return (await isSame(tree)) && (await isSame(staged)) ? undefined : { base, staged, tree }
}

async function writeFilesTree(root: string, base: string, env: { GIT_INDEX_FILE: string }): Promise<string> {
  const list = async (...args: string[]) => {
    const result = await runGit(root, args, { env })
    if (result.exitCode !== 0) throw new GitFailure(args, result)
    // Read the names as bytes, with one character for each, since some may be in other encodings.
    return result.output.toString('latin1').split('\0').filter(Boolean)
  }
  const take = async (paths: readonly string[]) => {
    if (paths.length === 0) return
    const args = [LITERAL, ...ANY_LINE_ENDS, 'update-index', '--add', '--remove', '-z', '--stdin']
    await git(root, args, { env, input: Buffer.from(paths.join('\0'), 'latin1') })
  }
  await git(root, [...ANY_LINE_ENDS, 'add', '--update', '--', '.'], { env })
  // Leave out nested repositories, whose paths end with a slash.
  const added = await list('ls-files', '--others', '--exclude-standard', '-z')
  await take(added.filter((path) => !path.endsWith('/')))
  // When Git restores deleted tracked files, it overwrites ignored files that have taken their place. So
  // these ignored files must be stashed, too.
  const missing = await list('diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z', base)
  await take((await Promise.all(missing.map((path) => listInPlaceOf(root, path)))).flat())
  return (await git(root, ['write-tree'], { env })).trim()
}

const placeOf = (root: string, path: string) =>
  Buffer.concat([Buffer.from(join(root, '/')), Buffer.from(path, 'latin1')])

/**
 * Returns the files that Git would delete to restore the tracked file `path`. For `a/b`, that is a file `a`
 * or `a/b`, or all files in a folder `a/b`.
 */
async function listInPlaceOf(root: string, path: string): Promise<string[]> {
  for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
    const parent = path.slice(0, end)
    const found = await lstat(placeOf(root, parent)).catch(() => undefined)
    if (!found?.isDirectory()) return found ? [parent] : []
  }
  return listFiles(root, path)
}

async function listFiles(root: string, path: string): Promise<string[]> {
  const found = await lstat(placeOf(root, path)).catch(() => undefined)
  if (!found?.isDirectory()) return found ? [path] : []
  const names = await readdir(placeOf(root, path), { encoding: 'latin1' })
  // A stash can't contain another repository.
  if (names.includes('.git')) refuseToOverwrite([shown(path)])
  return (await Promise.all(names.map((name) => listFiles(root, `${path}/${name}`)))).flat()
}

const shown = (path: string) => decodeLines(Buffer.from(path, 'latin1'))

/**
 * Throws if new files are still in the folder after they were stashed. Git only warns if it can't delete
 * them, and they would later prevent the stash from being restored.
 */
async function requireGone(root: string, base: string, tree: string): Promise<void> {
  const args = ['diff-tree', '-r', '-z', '--name-only', '--no-renames', '--diff-filter=A', base, tree]
  const added = (await runGit(root, args)).output.toString('latin1').split('\0').filter(Boolean)
  for (const path of added) {
    const found = await lstat(placeOf(root, path)).catch(() => undefined)
    if (found && !found.isDirectory()) throw notSetAside(`These files can't be removed: ${shown(path)}`)
  }
}

/**
 * If stashing fails, restores the changes that Git has already removed from the folder. Files that Git didn't
 * remove, or that were written since, stay as they are. Returns whether the changes could be restored.
 */
async function giveBack(root: string, { base, staged, tree }: Recorded): Promise<boolean> {
  try {
    const present = await snapshotFolder(root, Infinity)
    const left = new Set((await changesBetween(root, base, present.tree)).map(({ path }) => path))
    const taken = (await changesBetween(root, base, tree)).flatMap(({ path }) => (left.has(path) ? [] : path))
    await restoreFiles(root, { tree, leftOut: [] }, new Set(taken))
    if (!(await gitSucceeds(root, ['diff', '--cached', '--quiet', staged])))
      await git(root, ['reset', '--quiet', staged, '--', ':/'])
    return true
  } catch {
    return false
  }
}

/** Restores stashed changes and drops the stash. If some changes can't be restored, the stash is kept. */
export async function unstashChanges(folder: string, stash: string): Promise<StashOutcome> {
  try {
    const outcome = await applyAndDrop(folder, stash)
    await announceAgain(folder, stash)
    return outcome
  } catch (error) {
    // Git can't restore the changes if the pull has brought settings that name a program, such as a filter,
    // which the user hasn't allowed yet. Once the user allows it, the client repeats the pull, but doesn't
    // know about the stash. So report where the changes are.
    if (error instanceof HostError && error.code === PROGRAMS_HELD) return keptIn(stash)
    throw error
  }
}

export const keptIn = (stash: string): StashOutcome => ({ stashPreserved: true, keptStash: stash })

async function applyAndDrop(folder: string, stash: string): Promise<StashOutcome> {
  await runGit(folder, REFRESH)
  if (await restoreExactly(folder, stash)) {
    await dropStash(folder, stash)
    return { stashReapplied: true }
  }
  const index = (await runGit(folder, ['write-tree'])).output.toString().trim()
  // First try to restore staged changes as staged, which fails if the index has changed.
  const isStagedAgain = await gitSucceeds(folder, ['stash', 'apply', '--quiet', '--index', stash])
  const applied = isStagedAgain || (await gitSucceeds(folder, ['stash', 'apply', '--quiet', stash]))
  // Keep a copy of the stash: it may contain staged versions of files that exist nowhere else.
  if (applied && !isStagedAgain) await keepCommit(folder, stash)
  /** Unstages new files, which Git stages when it merges them, even if they weren't staged before. */
  const unstageNewFiles = async () => {
    const trees = await git(folder, ['rev-parse', `${stash}^1^{tree}`, `${stash}^2^{tree}`])
    const [base, staged] = trees.split('\n')
    if (!isStagedAgain || base === staged) await runGit(folder, ['reset', '--quiet', index, '--', ':/'])
  }
  if (applied) {
    await unstageNewFiles()
    await dropStash(folder, stash)
    return { stashReapplied: true }
  }
  if (await hasConflicts(folder)) return { reapplyConflicting: true, ...keptIn(stash) }
  const leftInStash = await putOthersBack(folder, stash)
  if (leftInStash) await unstageNewFiles()
  return leftInStash ? { stashPreserved: true, leftInStash } : keptIn(stash)
}

/**
 * Restores files and index exactly, if the folder is still on the same commit and has no other changes. `git
 * stash apply` would merge even in this case, and fails if a folder has replaced a staged file.
 */
async function restoreExactly(folder: string, stash: string): Promise<boolean> {
  const { root } = await requireRepository(folder)
  const trees = ['HEAD', `${stash}^1`, `${stash}^2`, stash].map((commit) => `${commit}^{tree}`)
  const [head, base = '', staged = '', tree = ''] = (await git(root, ['rev-parse', ...trees])).split('\n')
  if (head !== base || !(await gitSucceeds(root, ['diff', '--cached', '--quiet', 'HEAD']))) return false
  if (!(await gitSucceeds(root, moveTo(base, tree)))) return false
  await git(root, ['reset', '--quiet', staged, '--', ':/'])
  return true
}

/**
 * Restores all files except those that others have changed after the stash was created. Git would refuse the
 * whole stash because of a single such file. Returns the files that stay in the stash, or undefined if
 * nothing was restored.
 */
async function putOthersBack(folder: string, stash: string): Promise<string[] | undefined> {
  const list = async (...args: string[]) => (await git(folder, args)).split('\0').filter(Boolean)
  const [base, staged] = [`${stash}^1`, `${stash}^2`]
  const stashed = await list('diff-tree', '-r', '-z', '--name-only', '--no-renames', base, stash)
  const present = await list('status', '--porcelain', '-z', '--no-renames', '--untracked-files=all')
  const changed = new Set(present.map((line) => line.slice(3)))
  const left = stashed.filter((path) => changed.has(path))
  if (left.length === 0 || left.length === stashed.length) return undefined

  const message = (await git(folder, ['log', '-1', '--format=%s', stash])).trim()
  const paths = left.map((path) => `:(top,literal)${path}`)
  /**
   * Returns a stash with the files of the commit `from`, except those that others have changed. These come
   * from the commit `leftFrom`.
   */
  const split = async (from: string, leftFrom: string) => {
    const tree = await mixTrees(folder, from, leftFrom, paths)
    return commitStash(folder, { tree, base, staged, message })
  }
  const [others, rest] = [await split(stash, base), await split(base, stash)]
  if (!(await gitSucceeds(folder, ['stash', 'apply', '--quiet', others]))) return undefined
  await storeStash(folder, message, rest)
  await dropStash(folder, stash)
  return left
}

/** Returns the tree of a commit, with some paths taken from another one. */
const mixTrees = (folder: string, from: string, other: string, paths: readonly string[]) =>
  withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', from], { env })
    await git(folder, ['reset', '--quiet', ...FROM_INPUT, other], { env, input: paths.join('\0') })
    return (await git(folder, ['write-tree'], { env })).trim()
  })

/** Returns the tree of the last commit, with one folder taken from another tree. */
export const headTreeWithFolder = (folder: string, tree: string, part: string): Promise<string> =>
  mixTrees(folder, 'HEAD', tree, [`:(top,literal)${part}`])

type StashParts = { tree: string; base: string; staged: string; message: string }

async function commitStash(folder: string, { tree, base, staged, message }: StashParts): Promise<string> {
  const commit = ['commit-tree', tree, '-p', base, '-p', staged, '-m', message]
  return (await git(folder, commit, { env: OWN_IDENTITY })).trim()
}

/**
 * Reduces a stash to the changes in one folder, and restores all other changes in the checkout. `git stash`
 * can stash a single folder itself, but not if the folder contains other repositories. Returns the new stash,
 * or the original one if the other changes can't be restored.
 */
export async function limitStashToFolder(folder: string, stash: string, part: string): Promise<string> {
  const [base, staged] = [`${stash}^1`, `${stash}^2`]
  const others = [':(top)', `:(top,exclude,literal)${part}`]
  const hasOthers = async (commit: string) =>
    (await git(folder, ['diff-tree', '-r', '--name-only', base, commit, '--', ...others])) !== ''
  if (!(await hasOthers(stash)) && !(await hasOthers(staged))) return stash
  const message = (await git(folder, ['log', '-1', '--format=%s', stash])).trim()
  const announced = (await git(folder, ['log', '-1', '--format=%b', staged])).trim()
  const take = async (paths: readonly string[]) => {
    const index = await mixTrees(folder, base, staged, paths)
    const ofIndex = ['commit-tree', index, '-p', base, '-m', message, '-m', announced]
    const tree = await mixTrees(folder, base, stash, paths)
    const stagedPart = (await git(folder, ofIndex, { env: OWN_IDENTITY })).trim()
    return commitStash(folder, { tree, base, staged: stagedPart, message })
  }
  // Restore the changes outside the folder first, since somebody may be working on them.
  if (!(await unstashChanges(folder, await take(others))).stashReapplied) return stash
  const wanted = await take([`:(top,literal)${part}`])
  await storeStash(folder, message, wanted)
  await dropStash(folder, stash)
  return wanted
}

/** Tells the user that only some of the changes in a stash were restored. */
export const leftInStashSentence = (files: readonly string[]) =>
  `These files have changed meanwhile, so your changes to them are in the stash. Everything else is back:\n${files.join('\n')}`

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
  const changes = [...versions.values()].map(({ 1: from = '0+', 3: to = '0+' }) => `${from} ${to}`)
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

const storeStash = (folder: string, message: string, stash: string) =>
  changeStashes(folder, () => store(folder, message, stash))

const DROP_ATTEMPTS = 5

/**
 * Drops a stash. Git only accepts its position in the list, which changes whenever an agent stashes
 * something. If another stash was dropped instead, it is stored again.
 */
const dropStash = (folder: string, stash: string): Promise<void> =>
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

const hasConflicts = async (folder: string) => (await listConflicts(folder)).length > 0
