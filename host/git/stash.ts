import { lstat, readdir } from 'node:fs/promises'
import { HostError } from '../http/hostError.ts'
import { ANY_LINE_ENDS } from './addNewFiles.ts'
import { FROM_INPUT } from './changes.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { currentBranch } from './readHead.ts'
import { joinPaths, placeOf, readablePath, readPaths } from './pathBytes.ts'
import { requireRepository } from './repository.ts'
import { changesBetween, refuseToOverwrite, restoreFiles } from './restoreFiles.ts'
import { snapshotFolder, withPrivateIndex } from './snapshotFolder.ts'
import { dropStash, storeStash } from './stashList.ts'
import { commitStash, listDifferent } from './stashParts.ts'
import { listConflicts, unfinishedCommand } from './unfinished.ts'

/**
 * Explains how to restore a stash. The command names the stash by its commit, because all worktrees share one
 * list of stashes, and the newest may be another agent's.
 */
export function stillInStash(stash: string): string {
  const command = `git stash apply ${stash}`
  return `Your local changes are still in the stash. Run ${command} in a terminal to get them back.`
}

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
  if ((await unfinishedCommand(folder)) || (await listConflicts(folder)).length > 0) {
    throw new HostError(
      409,
      'merge_unfinished',
      'A merge, rebase or similar command is not finished here. Finish or abort it first.',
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
export async function announceAgain(folder: string, stash: string): Promise<void> {
  const names = (await runGit(folder, ['log', '-1', '--format=%b', `${stash}^2`])).output.toString()
  if (!names.trim()) return
  const { root } = await requireRepository(folder)
  const paths = Buffer.from(names, 'base64').toString().split('\0').filter(Boolean)
  const untracked = await runGit(root, [LITERAL, 'ls-files', '--others', '-z', '--', ...paths])
  const args = [LITERAL, 'add', '--intent-to-add', '--force', ...FROM_INPUT]
  if (untracked.output.length > 0) await runGit(root, args, { input: untracked.output })
}

/** `-q` would hide that another process has locked the index, and the command wouldn't be retried. */
export const REFRESH = ['update-index', '--refresh']

/**
 * Changes the folder and its index from one tree to another. If Git refuses, nothing is changed. This also
 * writes files that a sparse checkout leaves out, because the user has created or changed them there.
 */
export const moveTo = (from: string, to: string): string[] => {
  const options = ['-m', '-u', '--no-sparse-checkout', '--no-recurse-submodules']
  return ['read-tree', ...options, from, to]
}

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
    return readPaths(result)
  }
  const take = async (paths: readonly string[]) => {
    if (paths.length === 0) return
    const args = [LITERAL, ...ANY_LINE_ENDS, 'update-index', '--add', '--remove', '-z', '--stdin']
    await git(root, args, { env, input: joinPaths(paths) })
  }
  // `git add --update` would leave out changed files outside of a sparse checkout.
  await take(await list('diff-files', '--name-only', '-z'))
  // Leave out nested repositories, whose paths end with a slash.
  const added = await list('ls-files', '--others', '--exclude-standard', '-z')
  await take(added.filter((path) => !path.endsWith('/')))
  // When Git restores deleted tracked files, it overwrites ignored files that have taken their place. So
  // these ignored files must be stashed, too.
  const missing = await list('diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z', base)
  await take((await Promise.all(missing.map((path) => listInPlaceOf(root, path)))).flat())
  return (await git(root, ['write-tree'], { env })).trim()
}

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
  if (names.includes('.git')) refuseToOverwrite([readablePath(path)])
  return (await Promise.all(names.map((name) => listFiles(root, `${path}/${name}`)))).flat()
}

/**
 * Throws if new files are still in the folder after they were stashed. Git only warns if it can't delete
 * them, and they would later prevent the stash from being restored.
 */
async function requireGone(root: string, base: string, tree: string): Promise<void> {
  for (const path of await listDifferent(root, base, tree, 'A')) {
    const found = await lstat(placeOf(root, path)).catch(() => undefined)
    if (found && !found.isDirectory())
      throw notSetAside(`These files can't be removed: ${readablePath(path)}`)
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
