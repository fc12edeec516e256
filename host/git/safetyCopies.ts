import { accessSync, constants, lstatSync, readFileSync, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { requireAnswer } from '../files/silentFolders.ts'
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
 * Copies of work that is about to be deleted. Each is a commit that no branch names, in the form of a stash, so that
 * `git stash apply` brings it back in any checkout of the repository. Its reference says when it may be cleared away.
 */

export type SafetyCopy = {
  commit: string
  /** The day on which it is cleared, such as 2027-01-31. */
  until: string
  /** Changed and new files that it lacks, because they are very large or can't be read. Folders end with a slash. */
  leftOut: string[]
}

const COPY_FAILED = 'copy_failed'
const REFERENCES = 'refs/quorvane/copies/'
const KEPT_DAYS = 30
const DAY_MS = 24 * 60 * 60_000

const MB = 1024 * 1024
const MAX_FILE_BYTES = 100 * MB
const MAX_NEW_BYTES = 1000 * MB
/** New ones, too, where nobody has ignored them yet. */
const DEPENDENCIES = /(^|\/)(node_modules|bower_components)\//
/** Ignored files are mostly results of a build. Settings and keys, which are nowhere else, are small and few. */
const MAX_IGNORED_BYTES = MB
const MAX_IGNORED_IN_FOLDER = 50
const MADE_BY_TOOLS =
  /^(node_modules|bower_components|vendor|__pycache__|\.?venv|\.tox|\.\w*_cache|\.cache|\.gradle|\.next|\.nuxt|\.turbo|\.parcel-cache|\.DS_Store|dist|build|out|target|coverage|bin|obj|.*\.(log|pyc|class|o|tsbuildinfo))$/

/** Names as bytes, one character for each: some are in an old encoding. */
type Work = { changed: string[]; deleted: string[]; added: string[]; ignored: string[]; leftOut: string[] }

/** What a copy was kept of, for the user to hear. A copy without `branch` holds uncommitted work. */
type CopyKept = Pick<SafetyCopy, 'commit' | 'until' | 'leftOut'> & {
  /** The name of the checkout's folder. */
  name: string
  /** A checkout that stays, in which the copy can be used. */
  folder: string
  branch?: string
}

type Follower = {
  /** Called with a repository that has got a copy, which is to be cleared some day. */
  noteRepository(commonDir: string): void
  tell(kept: CopyKept): void
}
/** The latest counts. Several hosts may share a process in tests, and end in any order. */
const followers = new Set<Follower>()
const follower = () => [...followers].at(-1)

/** What remembers where copies are, and tells the user. Returns what ends that. */
export function followCopiesBy(next: Follower): () => void {
  followers.add(next)
  return () => followers.delete(next)
}

/**
 * Runs what deletes or overwrites uncommitted work, once a copy is there, and tells the user of that. `only` names files or
 * folders, by default it is all of the checkout. Refuses where no copy can be made; without git there is none. Where the work
 * may have left everything alone, `isNeeded` says afterwards whether to keep the copy.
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
  // It may stop in the middle, and have deleted something by then.
  return work().finally(settle)
}

/** For what the user deletes by its name, also where no copy can be made: they may need the room on a full disk. */
export const withCopyIfPossible = <T>(
  folder: string,
  only: readonly string[],
  work: () => Promise<T>,
): Promise<T> =>
  withCopyKept(folder, only, work).catch((error: unknown) => {
    if (error instanceof HostError && error.code === COPY_FAILED) return work()
    throw error
  })

/** The same for a branch, whose commits may be nowhere else. */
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
 * Keeps the uncommitted work in a folder for 30 days: changed and new files, small ignored ones such as `.env`, and what is staged.
 * `only` names files or folders in it. Answers nothing when there is none. Call it before you delete or overwrite any of that, and
 * let a failure stop you.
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
    // With a damaged index, the last commit still tells what has changed.
    withPrivateIndex(folder, async (env) => {
      await readHead(env)
      return findWork(folder, only, env)
    }),
  )
  const { prefix, root } = await requireRepository(folder)
  const isWhole = !only && prefix === ''
  const isClean = Object.values(work).every((names) => names.length === 0)
  // Something may be staged though the files are as they were. Each start of git costs, and most worktrees are clean.
  if (isClean && (!isWhole || (await gitSucceeds(folder, ['diff', '--cached', '--quiet'])))) return undefined
  const trees = await withPrivateIndex(folder, async (env) => {
    const writeTree = async () => (await git(folder, ['write-tree'], { env })).trim()
    // With conflicts, an index makes no tree.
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
  // The user has to hear of what could not be kept.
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

/** Keeps a commit, with all that leads to it, that no branch may name soon. */
export async function keepCommit(folder: string, commit: string): Promise<SafetyCopy> {
  const until = dayOf(Date.now() + KEPT_DAYS * DAY_MS)
  const id = (await git(folder, ['rev-parse', '--verify', `${commit}^{commit}`])).trim()
  const copy = { commit: id, until, leftOut: [] }
  await git(folder, ['update-ref', referenceOf(copy), id])
  follower()?.noteRepository((await requireRepository(folder)).commonDir)
  return copy
}

const referenceOf = ({ commit, until }: SafetyCopy) => `${REFERENCES}${until}/${commit}`

/** Git refuses two removals at once. */
const inClearingQueue = createKeyedQueue()

/**
 * Lets go of copies whose time is over, in a repository as `noteRepository` was told of it. Git removes what they held when it
 * next cleans up.
 */
export async function clearOldCopies(commonDir: string): Promise<void> {
  // It may lie on a disk that comes back.
  if ((await requireAnswer(commonDir)) === 'missing') return
  const inPlace = ['--git-dir=.']
  await inClearingQueue(commonDir, async () => {
    const today = dayOf(Date.now())
    const listed = await git(commonDir, [...inPlace, 'for-each-ref', '--format=%(refname)', REFERENCES])
    const old = listed.split('\n').filter((name) => name !== '' && name.slice(REFERENCES.length) < today)
    const input = old.map((name) => `delete ${name}\n`).join('')
    if (old.length > 0) await git(commonDir, [...inPlace, 'update-ref', '--stdin'], { input })
  })
}

const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10)

/** More don't fit into a command. */
const MAX_NAMED = 100

/** Looks nowhere above the folder: some users have their whole home in a repository. */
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
    // Before the first commit there is nothing to compare with.
    list('diff', ...compared, 'HEAD').catch(async () =>
      (await list('ls-files', '-z')).flatMap((name) => ['A', name]),
    ),
    // Git is told to overlook changes to these (`--assume-unchanged`, `--skip-worktree`).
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
      // A folder is a submodule.
      const isKept = stats.isDirectory() || isReadable(folder, name, stats, MAX_FILE_BYTES)
      work[isKept ? 'changed' : 'leftOut'].push(name)
      // One that a sparse checkout leaves out isn't deleted.
    } else if (letter !== 'overlooked') work.deleted.push(name)
  }

  const known = new Set(work.changed)
  for (const [index, name] of untracked.entries()) {
    // Somebody forgot an ignore file, and there are fifty thousand: the host goes on with other work meanwhile.
    if (index % 500 === 499) await nextTurn()
    // Repositories inside this one end with a slash. They have a history of their own, which is asked about by itself.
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

/** A push to such a remote publishes all references, and ignored files often hold keys. */
async function hasMirror(folder: string): Promise<boolean> {
  const args = ['config', '--get-regexp', String.raw`^remote\..*\.(mirror|push)$`]
  const settings = (await runGit(folder, args)).output.toString()
  return /\.mirror( (true|yes|on|1))?$|\.push \+?refs\/\*/im.test(settings)
}

/** By itself or with one of its folders. */
function isAmong(paths: ReadonlySet<string>, name: string): boolean {
  if (paths.has(name)) return true
  const end = name.lastIndexOf('/')
  return end > 0 && isAmong(paths, name.slice(0, end))
}

/** Of an ignored folder, all files if they are few. */
async function smallFolder(root: string, folder: string): Promise<string[]> {
  const found: string[] = []
  const waiting = [folder]
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    if (MADE_BY_TOOLS.test(basename(next))) continue
    const entries = await readdir(placeOf(root, next), { withFileTypes: true, encoding: 'latin1' }).catch(
      () => [],
    )
    // Others' repositories are asked about by themselves.
    if (entries.some(({ name }) => name === '.git')) continue
    for (const entry of entries) {
      if (entry.isDirectory()) waiting.push(`${next}${entry.name}/`)
      else found.push(`${next}${entry.name}`)
    }
    if (found.length + waiting.length > MAX_IGNORED_IN_FOLDER) return []
  }
  return found
}

/** The project's own folder, seen from a worktree. New worktrees get copies of ignored files from there. */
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
    return undefined // It has gone, or one of its folders is a file by now.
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
  // Some may have gone since they were listed.
  const args = [LITERAL, ...ANY_LINE_ENDS, 'update-index', '--add', '--remove', how, '-z', '--stdin']
  await git(root, args, { env, input: Buffer.from(names.join('\0'), 'latin1') })
}
