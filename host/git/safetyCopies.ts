import { accessSync, constants, lstatSync, readFileSync, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { requireReachableFolder } from '../files/silentFolders.ts'
import { HostError } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'
import { ANY_LINE_ENDS } from './addNewFiles.ts'
import { git, gitSucceeds, LITERAL, runGit } from './git.ts'
import { GitFailure, listSome, withDetails } from './gitFailure.ts'
import { dayOf, type KeptFolder, lastDay } from './keptFolders.ts'
import { OWN_IDENTITY } from './ownIdentity.ts'
import { joinPaths, pathBytes, placeOf, readablePath, readPaths } from './pathBytes.ts'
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
}

type KeptWork = {
  /** Undefined if there was nothing to copy. */
  copy?: SafetyCopy
  /**
   * Files and folders that aren't in the copy, because they are very large or unreadable, or because they are
   * ignored and a push would publish the copy. Folders end with a slash.
   */
  leftOut: string[]
}

const COPY_FAILED = 'copy_failed'
const REFERENCES = 'refs/quorvane/copies/'

/*
 * These limits keep copies quick to make. Whatever exceeds them is in `leftOut`, so that the user can be told
 * before it is lost.
 */
const MB = 1024 * 1024
const MAX_FILE_BYTES = 100 * MB
const MAX_NEW_BYTES = 1000 * MB
/** Installed dependencies can have fifty thousand files, and count as new until somebody ignores them. */
const MAX_NEW_IN_FOLDER = 5000
const MAX_IGNORED_BYTES = MB
const MAX_IGNORED_IN_FOLDER = 50

/** Uncommitted work in a folder. Names have one character for each byte: see `pathBytes.ts`. */
type Work = { changed: string[]; deleted: string[]; added: string[]; ignored: string[]; leftOut: string[] }

/**
 * A safety copy, as shown to the user. Contains the commits of `branch` or, without a `branch`, uncommitted
 * work.
 */
type CopyKept = SafetyCopy & {
  leftOut: string[]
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
  /** Called when the folder of a deleted worktree was moved aside. */
  noteFolder(kept: KeptFolder): void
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

/** Notifies the user that the folder of a deleted worktree is kept. */
export const noteKeptFolder = (kept: KeptFolder): void => follower()?.noteFolder(kept)

type Options = {
  /** Decides afterwards whether to keep the copy. Set it if the work may turn out to change nothing. */
  isNeeded?: () => Promise<boolean>
  /**
   * What the user has agreed to lose, named as in the error with the code `no_copy`. Everything, if the user
   * deletes exactly these files, or if they exist elsewhere.
   */
  mayLose?: readonly string[] | 'everything'
  /** Whether the files that aren't in the copy still exist elsewhere after the work. */
  isRestKept?: () => boolean
}

/**
 * Makes a safety copy of uncommitted work, and then runs `work`, which may delete or overwrite it. Notifies
 * the user of the copy. `only` limits the copy to some files or folders of the checkout.
 *
 * Throws without running `work` if the copy can't be made, or if it can't contain everything and the user
 * hasn't agreed to that. Outside a repository, there is no copy.
 */
export async function withCopyKept<T>(
  folder: string,
  only: readonly string[] | undefined,
  work: () => Promise<T>,
  { isNeeded = async () => true, mayLose = [], isRestKept }: Options = {},
): Promise<T> {
  const repository = await findRepository(folder)
  if (!repository) return work()
  const { root, commonDir } = repository
  const { copy, leftOut } = await keepCopy(folder, { only }).catch((error: Error) => {
    const sentence = `The uncommitted work in ${basename(root)} couldn't be copied, so it was left alone. ${error.message}`
    throw new HostError(422, COPY_FAILED, sentence)
  })
  const drop = async () =>
    copy && (await runGit(commonDir, ['--git-dir=.', 'update-ref', '-d', referenceOf(copy)]))
  const lost = leftOut.filter((name) => mayLose !== 'everything' && !mayLose.includes(name))
  if (lost.length > 0) {
    await drop()
    const sentence = `Quorvane can't keep a copy of ${listSome(lost)}, so nothing was changed. Move it elsewhere first, then try again.`
    throw new HostError(409, 'no_copy', withDetails(sentence, `\n${lost.join('\n')}`))
  }
  const settle = async () => {
    if (!copy) return
    const place = { name: basename(root), folder: mainRootOf(repository) ?? root }
    if (await isNeeded()) follower()?.tell({ ...copy, ...place, leftOut: isRestKept?.() ? [] : leftOut })
    else await drop()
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
  withCopyKept(folder, only, work, { mayLose: 'everything' }).catch((error: unknown) => {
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
  const place = { name: basename(root), folder: mainRootOf(repository) ?? root }
  follower()?.tell({ ...copy, ...place, branch, leftOut: [] })
  return done
}

/**
 * Keeps the uncommitted work in a folder for 30 days: changed and new files, small ignored ones such as
 * `.env`, and what is staged. `only` limits this to some files or folders. Call this before deleting or
 * overwriting any of it, and stop if it fails.
 */
export async function keepCopy(
  folder: string,
  { only }: { only?: readonly string[] | undefined } = {},
): Promise<KeptWork> {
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
  const leftOut = work.leftOut.map(readablePath)
  const { added, ignored, changed: edited, deleted } = work
  const isClean = [added, ignored, edited, deleted].every((names) => names.length === 0)
  // Stop here if there is nothing to copy, since most worktrees are clean, and each further call to Git takes
  // time. Changes may be staged even if the files look unchanged, so check the index as well.
  if (isClean && (!isWhole || (await gitSucceeds(folder, ['diff', '--cached', '--quiet']))))
    return { leftOut }
  const trees = await withPrivateIndex(folder, async (env) => {
    const writeTree = async () => (await git(folder, ['write-tree'], { env })).trim()
    // Empty if the index has conflicts, because Git can't create a tree from it then.
    const staged = isWhole && (await runGit(folder, ['write-tree'], { env })).output.toString().trim()
    await readHead(env)
    const base = await writeTree()
    await take(folder, deleted, env, '--force-remove')
    await take(folder, edited, env, '--replace')
    const changed = await writeTree()
    await git(folder, ['read-tree', '--empty'], { env, isPrivate: true })
    await take(folder, [...added, ...ignored], env, '--replace')
    return { base, staged: staged || base, changed, apart: await writeTree() }
  })
  const isNothingApart = added.length + ignored.length === 0
  if (isNothingApart && trees.changed === trees.base && trees.staged === trees.base) return { leftOut }

  const commit = async (tree: string, ...parents: string[]) => {
    const args = ['commit-tree', tree, ...parents.flatMap((parent) => ['-p', parent])]
    return (await git(folder, [...args, '-m', `Copy of ${basename(root)}`], { env: OWN_IDENTITY })).trim()
  }
  const start = head || (await commit(trees.base))
  const parents = [start, await commit(trees.staged, start)]
  if (!isNothingApart) parents.push(await commit(trees.apart))
  return { copy: await keepCommit(folder, await commit(trees.changed, ...parents)), leftOut }
}

/** Lists the files and folders of which a safety copy of the whole checkout would have no copy. */
export const listUncopied = async (root: string): Promise<string[]> =>
  (await findWork(root, undefined)).leftOut.map(readablePath)

/** Creates a safety copy of a commit and its history, because they may soon be on no branch. */
export async function keepCommit(folder: string, commit: string): Promise<SafetyCopy> {
  const until = lastDay()
  const id = (await git(folder, ['rev-parse', '--verify', `${commit}^{commit}`])).trim()
  const copy = { commit: id, until }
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
    return readPaths(result)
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
  const named = only && new Set(only.map((path) => pathBytes(path.replace(/\/$/, ''))))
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
  const crowded = findCrowdedFolders(untracked.filter(isWanted))
  work.leftOut.push(...Array.from(crowded, (path) => `${path}/`))
  for (const [index, name] of untracked.entries()) {
    // There may be fifty thousand new files if none are ignored. Let the host do other work in between.
    if (index % 500 === 499) await nextTurn()
    // Skip nested repositories, whose paths end with a slash. They have their own history, and are checked
    // separately.
    if (!isWanted(name) || name.endsWith('/') || known.has(name) || isAmong(crowded, name)) continue
    const stats = statsOf(folder, name)
    if (!stats) continue
    const isKept = isReadable(folder, name, stats, Math.min(MAX_FILE_BYTES, room))
    if (isKept) room -= stats.size
    work[isKept ? 'added' : 'leftOut'].push(name)
  }

  const { root, commonDir, prefix } = await requireRepository(folder)
  const mainRoot = mainRootOf({ root, commonDir })
  const small: string[] = []
  for (const entry of ignored.flatMap((path) => (isWanted(path) ? path : namedInside(path, named)))) {
    const isFolder = statsOf(folder, entry)?.isDirectory()
    const files = isFolder ? await smallFolder(folder, entry) : [entry]
    const maxBytes = named?.has(entry) ? MAX_FILE_BYTES : MAX_IGNORED_BYTES
    const own = files?.filter((file) => {
      const stats = known.has(file) ? undefined : statsOf(folder, file)
      return (
        stats && !(mainRoot && isSame(placeOf(folder, file), placeOf(join(mainRoot, prefix), file), stats))
      )
    })
    const isKept = own?.every((file) => isReadable(folder, file, statsOf(folder, file), maxBytes))
    if (own && isKept) small.push(...own)
    else work.leftOut.push(isFolder ? `${entry.replace(/\/$/, '')}/` : entry)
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

/** Git lists an ignored folder as a whole, even if it was only asked about some files in it. */
const namedInside = (folder: string, named: ReadonlySet<string> = new Set()) =>
  [...named].filter((path) => path.startsWith(folder))

/** Returns the innermost folders that contain too many of these files. */
function findCrowdedFolders(names: readonly string[]): Set<string> {
  const counts = new Map<string, number>()
  for (const name of names) {
    for (let end = name.lastIndexOf('/'); end > 0; end = name.lastIndexOf('/', end - 1)) {
      const parent = name.slice(0, end)
      counts.set(parent, (counts.get(parent) ?? 0) + 1)
    }
  }
  const crowded = [...counts].flatMap(([parent, count]) => (count > MAX_NEW_IN_FOLDER ? parent : []))
  return new Set(crowded.filter((path) => !crowded.some((inner) => inner.startsWith(`${path}/`))))
}

/**
 * Returns the files in an ignored folder. Returns undefined if there are too many, or if the folder contains a
 * repository, which no copy can hold.
 */
async function smallFolder(root: string, folder: string): Promise<string[] | undefined> {
  const found: string[] = []
  const waiting = [folder.replace(/\/?$/, '/')]
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    const entries = await readdir(placeOf(root, next), { withFileTypes: true, encoding: 'latin1' }).catch(
      () => undefined,
    )
    if (!entries || entries.some(({ name }) => name === '.git')) return undefined
    for (const entry of entries) {
      if (entry.isDirectory()) waiting.push(`${next}${entry.name}/`)
      else found.push(`${next}${entry.name}`)
    }
    if (found.length + waiting.length > MAX_IGNORED_IN_FOLDER) return undefined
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
    return (
      size <= MAX_IGNORED_BYTES &&
      lstatSync(other).size === size &&
      readFileSync(place).equals(readFileSync(other))
    )
  } catch {
    return false
  }
}

function statsOf(root: string, name: string): Stats | undefined {
  try {
    return lstatSync(placeOf(root, name))
  } catch {
    return undefined // The file was deleted, or one of its parent folders is a file now.
  }
}

function isReadable(root: string, name: string, stats: Stats | undefined, maxBytes: number): boolean {
  if (stats?.isSymbolicLink()) return true
  if (!stats?.isFile() || stats.size > maxBytes) return false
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
  await git(root, args, { env, input: joinPaths(names) })
}
