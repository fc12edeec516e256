import { accessSync, constants, lstatSync, readFileSync, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { requireReachableFolder } from '../files/silentFolders.ts'
import { decodeLines } from '../files/textEncoding.ts'
import { HostError } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import { ANY_LINE_ENDS } from './addNewFiles.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { findRepository, type Repository, requireRepository } from './repository.ts'
import { withPrivateIndex } from './snapshotFolder.ts'

/*
 * Safety copies of work that is about to be deleted. Each copy is a commit in the format of a stash, so `git
 * stash apply` restores it in any checkout of the repository. It isn't on any branch, and the name of its
 * ref contains its expiry date.
 */

export type SafetyCopy = {
  commit: string
  /** The day on which the copy expires, such as 2027-01-31. */
  until: string
  /**
   * Files that aren't in the copy, because they are very large or unreadable, or because they are ignored and
   * a push would publish the copy.
   */
  leftOut: string[]
}

const COPY_FAILED = 'copy_failed'
const REFERENCES = 'refs/quorvane/copies/'
const KEPT_DAYS = 30
const DAY_MS = 24 * 60 * 60_000

const MB = 1024 * 1024
const MAX_FILE_BYTES = 100 * MB
const MAX_NEW_BYTES = 1000 * MB
/**
 * Installed dependencies. Safety copies leave them out, even if they count as new files because nobody has
 * ignored them yet.
 */
const DEPENDENCIES = /(^|\/)(node_modules|bower_components)\//
/**
 * Larger ignored files aren't copied, because they are mostly build results. Settings and keys, which exist
 * nowhere else, are small.
 */
const MAX_IGNORED_BYTES = MB
const MAX_IGNORED_IN_FOLDER = 50
const MADE_BY_TOOLS =
  /^(node_modules|bower_components|vendor|__pycache__|\.?venv|\.tox|\.\w*_cache|\.cache|\.gradle|\.next|\.nuxt|\.turbo|\.parcel-cache|\.DS_Store|dist|build|out|target|coverage|bin|obj|.*\.(log|pyc|class|o|tsbuildinfo))$/

/** Uncommitted work in a folder. Names have one character per byte, since some are in other encodings. */
type Work = { changed: string[]; deleted: string[]; added: string[]; ignored: string[]; leftOut: string[] }

/**
 * A safety copy, as shown to the user. Contains the commits of `branch` or, without a `branch`, uncommitted
 * work.
 */
type CopyKept = Pick<SafetyCopy, 'commit' | 'until' | 'leftOut'> & {
  /** The name of the checkout's folder. */
  name: string
  /** A checkout that still exists, in which the copy can be applied. */
  folder: string
  branch?: string
}

type Follower = {
  /**
   * Called with `true` when a repository has a new safety copy, so that the host can delete the copy when it
   * expires. Called with `false` when the repository's last copy was deleted.
   */
  noteRepository(commonDir: string, hasCopies: boolean): void
  tell(kept: CopyKept): void
}
/**
 * Callbacks for new and deleted safety copies. In tests, several hosts may share a process and end in any
 * order, so this has an entry for each of them. Only the latest is used.
 */
const followers = new Set<Follower>()
const follower = () => [...followers].at(-1)

/**
 * Registers the functions that remember repositories with copies, and notify the user. Returns
 * a function that removes them.
 */
export function onSafetyCopy(next: Follower): () => void {
  followers.add(next)
  return () => followers.delete(next)
}

/**
 * Makes a safety copy of uncommitted work, and then runs `work`, which may delete or overwrite it. Notifies
 * the user of the copy. `only` limits the copy to some files or folders of the checkout.
 *
 * Throws without running `work` if the copy can't be made. Outside a repository, there is no copy. If `work`
 * may turn out to change nothing, pass `isNeeded`, which decides afterwards whether to keep the copy.
 */
export async function withCopyKept<T>(
  folder: string,
  only: readonly string[] | undefined,
  work: () => Promise<T>,
  isNeeded: () => Promise<boolean> = async () => true,
): Promise<T> {
  const repository = await findRepository(folder)
  if (!repository) return work()
  const { root, commonDir } = repository
  const copy = await keepCopy(folder, { only }).catch((error: Error) => {
    const sentence = `The uncommitted work in ${basename(root)} couldn't be copied, so it was left alone. ${error.message}`
    throw new HostError(422, COPY_FAILED, sentence)
  })
  const settle = async () => {
    if (!copy) return
    if (await isNeeded())
      follower()?.tell({ ...copy, name: basename(root), folder: mainRootOf(repository) ?? root })
    else await runGit(commonDir, ['--git-dir=.', 'update-ref', '-d', referenceOf(copy)])
  }
  // The work may have deleted something before it failed, so keep the copy in that case, too, if it is
  // needed.
  return work().finally(settle)
}

/**
 * Runs work that deletes files, and first keeps a safety copy of them if possible. Use this for files that
 * the user deletes explicitly, since that must work even if the disk has no space for a copy.
 */
export const withCopyIfPossible = <T>(
  folder: string,
  only: readonly string[],
  work: () => Promise<T>,
): Promise<T> =>
  withCopyKept(folder, only, work).catch((error: unknown) => {
    if (error instanceof HostError && error.code === COPY_FAILED) return work()
    throw error
  })

/**
 * Runs work that may delete a branch, and first keeps a safety copy of its commits, which may exist nowhere
 * else.
 */
export async function withCommitsKept<T>(
  folder: string,
  branch: string,
  commit: string,
  work: () => Promise<T>,
): Promise<T> {
  const repository = await requireRepository(folder)
  const copy = await keepCommit(folder, commit)
  const done = await work()
  const { root } = repository
  follower()?.tell({ ...copy, branch, name: basename(root), folder: mainRootOf(repository) ?? root })
  return done
}

/**
 * Keeps the uncommitted work in a folder for 30 days: changed and new files, small ignored ones such as
 * `.env`, and what is staged. `only` limits this to some files or folders. Returns undefined if there is no
 * such work. Call this before deleting or overwriting any of it, and stop if it fails.
 */
export async function keepCopy(
  folder: string,
  { only }: { only?: readonly string[] | undefined } = {},
): Promise<SafetyCopy | undefined> {
  const head = (await runGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD^{commit}'])).output
    .toString()
    .trim()
  const readHead = (env: { GIT_INDEX_FILE: string }) =>
    git(folder, ['read-tree', head || '--empty'], { env, isPrivate: true })
  const work = await findWork(folder, only).catch(() =>
    // If the index is damaged, compare the files with the last commit instead.
    withPrivateIndex(folder, async (env) => {
      await readHead(env)
      return findWork(folder, only, env)
    }),
  )
  const { prefix, root } = await requireRepository(folder)
  const isWhole = !only && prefix === ''
  const isClean = Object.values(work).every((names) => names.length === 0)
  // Stop here if there is nothing to copy, since most worktrees are clean, and each further call to Git takes
  // time. Changes may be staged even if the files look unchanged, so check the index as well.
  if (isClean && (!isWhole || (await gitSucceeds(folder, ['diff', '--cached', '--quiet'])))) return undefined
  const trees = await withPrivateIndex(folder, async (env) => {
    const writeTree = async () => (await git(folder, ['write-tree'], { env })).trim()
    // Empty if the index has conflicts, because Git can't create a tree from it then.
    const staged = isWhole && (await runGit(folder, ['write-tree'], { env })).output.toString().trim()
    await readHead(env)
    const base = await writeTree()
    await take(folder, work.deleted, env, '--force-remove')
    await take(folder, work.changed, env, '--replace')
    const changed = await writeTree()
    await git(folder, ['read-tree', '--empty'], { env, isPrivate: true })
    await take(folder, [...work.added, ...work.ignored], env, '--replace')
    return { base, staged: staged || base, changed, apart: await writeTree() }
  })
  const isNothingApart = work.added.length + work.ignored.length === 0
  const isUnchanged = isNothingApart && trees.changed === trees.base && trees.staged === trees.base
  // If the copy lacks files that the user would expect in it, create it even if it is empty, because the user
  // must be notified of these files.
  if (isUnchanged && work.leftOut.length === 0) return undefined

  const commit = async (tree: string, ...parents: string[]) => {
    const args = ['commit-tree', tree, ...parents.flatMap((parent) => ['-p', parent])]
    return (await git(folder, [...args, '-m', `Copy of ${basename(root)}`], { env: OWN_IDENTITY })).trim()
  }
  const start = head || (await commit(trees.base))
  const parents = [start, await commit(trees.staged, start)]
  if (!isNothingApart) parents.push(await commit(trees.apart))
  const copy = await keepCommit(folder, await commit(trees.changed, ...parents))
  return { ...copy, leftOut: work.leftOut.map((name) => decodeLines(Buffer.from(name, 'latin1'))) }
}

/** Creates a safety copy of a commit and its history, because they may soon be on no branch. */
export async function keepCommit(folder: string, commit: string): Promise<SafetyCopy> {
  const until = dayOf(Date.now() + KEPT_DAYS * DAY_MS)
  const id = (await git(folder, ['rev-parse', '--verify', `${commit}^{commit}`])).trim()
  const copy = { commit: id, until, leftOut: [] }
  const { commonDir } = await requireRepository(folder)
  await inClearingQueue(commonDir, async () => {
    await git(folder, ['update-ref', referenceOf(copy), id])
    follower()?.noteRepository(commonDir, true)
  })
  return copy
}

const referenceOf = ({ commit, until }: SafetyCopy) => `${REFERENCES}${until}/${commit}`

/**
 * Runs changes to a repository's safety copies one after another, because Git refuses two removals at once.
 * New copies must wait, too: a removal that doesn't see them could report that the repository has no copies
 * left.
 */
const inClearingQueue = createKeyedQueue()

/** Deletes a repository's expired safety copies. Git frees the space at its next cleanup. */
export async function clearOldCopies(commonDir: string): Promise<void> {
  // If the repository is missing, try again another day, because its disk may only be unplugged.
  if ((await requireReachableFolder(commonDir)) === 'missing') return
  const inPlace = ['--git-dir=.']
  await inClearingQueue(commonDir, async () => {
    const today = dayOf(Date.now())
    const listed = await git(commonDir, [...inPlace, 'for-each-ref', '--format=%(refname)', REFERENCES])
    const copies = listed.split('\n').filter(Boolean)
    const old = copies.filter((name) => name.slice(REFERENCES.length) < today)
    const input = old.map((name) => `delete ${name}\n`).join('')
    if (old.length > 0) await git(commonDir, [...inPlace, 'update-ref', '--stdin'], { input })
    if (old.length === copies.length) follower()?.noteRepository(commonDir, false)
  })
}

const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10)

/** A command line could become too long with more names. */
const MAX_NAMED = 100

/**
 * Finds the uncommitted work in a folder. Doesn't look outside of it, since some users have their whole
 * home folder in a repository.
 */
async function findWork(
  folder: string,
  only: readonly string[] | undefined,
  env?: Record<string, string>,
): Promise<Work> {
  const places = only && only.length <= MAX_NAMED ? only : ['.']
  const list = async (...args: string[]) => {
    const all = [LITERAL, ...args, '--', ...places]
    const result = await runGit(folder, all, env && { env })
    if (result.exitCode !== 0) throw new GitFailure(all, result)
    return result.output.toString('latin1').split('\0').filter(Boolean)
  }
  const others = ['ls-files', '--others', '--exclude-standard', '-z']
  const compared = ['--name-status', '--no-renames', '--ignore-submodules=dirty', '--relative', '-z']
  const [compare, flagged, untracked, ignored] = await Promise.all([
    // Before the first commit, there is nothing to compare with, so all tracked files are new.
    list('diff', ...compared, 'HEAD').catch(async () =>
      (await list('ls-files', '-z')).flatMap((name) => ['A', name]),
    ),
    // Includes files whose changes Git was told to ignore (`--assume-unchanged`, `--skip-worktree`).
    list('ls-files', '-v', '-z'),
    list(...others),
    list(...others, '--ignored', '--directory'),
  ])
  const named = only && new Set(only.map((path) => Buffer.from(path.replace(/\/$/, '')).toString('latin1')))
  const isWanted = (name: string) => !named || isAmong(named, name)
  const work: Work = { changed: [], deleted: [], added: [], ignored: [], leftOut: [] }
  let room = MAX_NEW_BYTES

  const letters = new Map<string, string>()
  for (let at = 0; at < compare.length; at += 2) letters.set(compare[at + 1]!, compare[at]!)
  for (const line of flagged) if (/^[a-zS] /.test(line)) letters.set(line.slice(2), 'overlooked')
  for (const [name, letter] of letters) {
    if (!isWanted(name)) continue
    const stats = letter === 'D' ? undefined : statsOf(folder, name)
    if (stats) {
      // If Git lists a folder as changed, it is a submodule. The copy only contains a link to its current
      // commit, so its size doesn't matter.
      const isKept = stats.isDirectory() || isReadable(folder, name, stats, MAX_FILE_BYTES)
      work[isKept ? 'changed' : 'leftOut'].push(name)
      // Files that a sparse checkout leaves out don't count as deleted.
    } else if (letter !== 'overlooked') work.deleted.push(name)
  }

  const known = new Set(work.changed)
  for (const [index, name] of untracked.entries()) {
    // There may be fifty thousand new files if none are ignored. Let the host do other work in between.
    if (index % 500 === 499) await nextTurn()
    // Skip nested repositories, whose paths end with a slash. They have their own history, and are checked
    // separately.
    if (!isWanted(name) || name.endsWith('/') || known.has(name) || DEPENDENCIES.test(name)) continue
    const stats = statsOf(folder, name)
    if (!stats) continue
    const isKept = isReadable(folder, name, stats, Math.min(MAX_FILE_BYTES, room))
    if (isKept) room -= stats.size
    work[isKept ? 'added' : 'leftOut'].push(name)
  }

  const { root, commonDir, prefix } = await requireRepository(folder)
  const mainRoot = mainRootOf({ root, commonDir })
  const small: string[] = []
  for (const name of ignored) {
    const files = name.endsWith('/') ? await smallFolder(folder, name) : [name]
    for (const file of files) {
      if (!isWanted(file) || MADE_BY_TOOLS.test(basename(file)) || known.has(file)) continue
      const stats = statsOf(folder, file)
      if (!stats || !isReadable(folder, file, stats, MAX_IGNORED_BYTES)) continue
      if (!mainRoot || !isSame(placeOf(folder, file), placeOf(join(mainRoot, prefix), file), stats))
        small.push(file)
    }
  }
  const isPublished = small.length > 0 && (await hasMirror(folder))
  work[isPublished ? 'leftOut' : 'ignored'].push(...small)
  return work
}

/**
 * Whether a push to one of the remotes publishes all refs, including safety copies. These must then not
 * contain ignored files, which often contain keys.
 */
async function hasMirror(folder: string): Promise<boolean> {
  const args = ['config', '--get-regexp', String.raw`^remote\..*\.(mirror|push)$`]
  const settings = (await runGit(folder, args)).output.toString()
  return /\.mirror( (true|yes|on|1))?$|\.push \+?refs\/\*/im.test(settings)
}

/** Whether the set contains the path or one of its parent folders. */
function isAmong(paths: ReadonlySet<string>, name: string): boolean {
  if (paths.has(name)) return true
  const end = name.lastIndexOf('/')
  return end > 0 && isAmong(paths, name.slice(0, end))
}

/**
 * Returns the files in an ignored folder, without subfolders that tools have made. Returns none if there are
 * too many.
 */
async function smallFolder(root: string, folder: string): Promise<string[]> {
  const found: string[] = []
  const waiting = [folder]
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    if (MADE_BY_TOOLS.test(basename(next))) continue
    const entries = await readdir(placeOf(root, next), { withFileTypes: true, encoding: 'latin1' }).catch(
      () => [],
    )
    // Skip nested repositories, which are checked separately.
    if (entries.some(({ name }) => name === '.git')) continue
    for (const entry of entries) {
      if (entry.isDirectory()) waiting.push(`${next}${entry.name}/`)
      else found.push(`${next}${entry.name}`)
    }
    if (found.length + waiting.length > MAX_IGNORED_IN_FOLDER) return []
  }
  return found
}

/**
 * Returns the folder of the main checkout if `root` is a worktree. Ignored files that are the same in both
 * needn't be in a safety copy.
 */
function mainRootOf({ root, commonDir }: Pick<Repository, 'root' | 'commonDir'>): string | undefined {
  const main = dirname(commonDir)
  return basename(commonDir) === '.git' && main !== root ? main : undefined
}

function isSame(place: Buffer, other: Buffer, { size }: Stats): boolean {
  try {
    return lstatSync(other).size === size && readFileSync(place).equals(readFileSync(other))
  } catch {
    return false
  }
}

const placeOf = (root: string, name: string) =>
  Buffer.concat([Buffer.from(join(root, '/')), Buffer.from(name, 'latin1')])

function statsOf(root: string, name: string): Stats | undefined {
  try {
    return lstatSync(placeOf(root, name))
  } catch {
    return undefined // The file was deleted, or one of its parent folders is a file now.
  }
}

function isReadable(root: string, name: string, stats: Stats, maxBytes: number): boolean {
  if (stats.isSymbolicLink()) return true
  if (!stats.isFile() || stats.size > maxBytes) return false
  try {
    accessSync(placeOf(root, name), constants.R_OK)
    return true
  } catch {
    return false
  }
}

async function take(
  root: string,
  names: readonly string[],
  env: { GIT_INDEX_FILE: string },
  how: '--replace' | '--force-remove',
): Promise<void> {
  if (names.length === 0) return
  // `--remove` tolerates files that were deleted since they were listed.
  const args = [LITERAL, ...ANY_LINE_ENDS, 'update-index', '--add', '--remove', how, '-z', '--stdin']
  await git(root, args, { env, input: Buffer.from(names.join('\0'), 'latin1') })
}
