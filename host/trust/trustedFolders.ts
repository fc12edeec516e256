import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isInside } from '../files/projectPath.ts'
import { readForeignText } from '../files/readForeignFile.ts'
import { checkFolder, requireReachableFolder } from '../files/silentFolders.ts'
import { findRepository, readBranchFromFile, type Repository } from '../git/repository.ts'
import { nativeLocation } from '../catalog/nativeLocation.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import {
  findCommits,
  hasForeignCommits,
  isCovered,
  type ReadGit,
  type Trust,
  trustRepository,
  withCommits,
} from './foreignCommits.ts'

/*
 * Remembers in which folders the user trusts the files. One answer covers a whole repository with all its
 * worktrees, until it contains the commits of a stranger.
 */

type Stored = Pick<HostContext, 'store' | 'catalog'>

const STORED = 'trustedRepositories'
/** The answers from versions that didn't remember commits yet, keyed by folder. */
const FORMERLY_STORED = 'trustedFolders'

/** Keyed by repository, or by folder outside of one. */
export const trusted = new Map<string, Trust>()
let loading: Promise<unknown> = Promise.resolve()
let store: Store | undefined

/** Reads the user's answers. Returns a function that ends their storage. */
export function loadTrustedFolders(host: Stored, read: ReadGit): () => void {
  store = host.store
  const saved = readHostValue<Record<string, Trust>>(store, STORED)
  for (const [key, trust] of Object.entries(saved ?? {})) trusted.set(key, trust)
  if (!saved) loading = adoptFormerAnswers(host, read)
  return () => {
    if (store === host.store) store = undefined
  }
}

/** The first versions never asked. All projects in which agents had worked by then count as trusted. */
async function adoptFormerAnswers(host: Stored, read: ReadGit): Promise<void> {
  const answers = readHostValue<object>(host.store, FORMERLY_STORED)
  const used = host.catalog.projects().filter(({ id }) => host.catalog.threadsOf(id).length > 0)
  const keys = answers
    ? Object.keys(answers)
    : await Promise.all(used.map(({ location }) => keyOf(locationHostPath(location))))
  // Each later check waits for this, so one unreadable folder must not make it fail.
  const found = await Promise.all(keys.map((key) => trustNow(read, key).catch(() => ({ commits: [] }))))
  for (const [at, key] of keys.entries()) trusted.set(key, found[at]!)
  save()
}

/**
 * Stores that the user trusts the files in a folder. If they were asked about a contributor's branch or commit,
 * `branch` is its name, and the answer only covers what it contains now.
 */
export async function trustFolder(read: ReadGit, folder: string, branch?: string): Promise<void> {
  await loading
  const key = await keyOf(folder)
  if (branch !== undefined && trusted.get(key)) extend(key, await findCommits(read, folder, branch))
  else remember(key, await trustNow(read, folder))
}

/** Doesn't call Git outside of a repository, because people also work without it. */
const trustNow = async (read: ReadGit, folder: string): Promise<Trust> =>
  (await checkFolder(folder)) === 'there' && (await findRepository(folder))
    ? trustRepository(read, folder)
    : { commits: [] }

/** Call for commits from another host of the user. Does nothing if they don't trust the repository here. */
export const trustCommits = async (folder: string, commits: readonly string[]): Promise<void> =>
  extend(await keyOf(folder), commits)

/**
 * Call for a folder that the user has created here. Only covers the folder itself, because it may be inside of
 * a stranger's clone.
 */
export const trustNewFolder = async (folder: string): Promise<void> =>
  remember(await realPath(folder), { commits: [] })

/**
 * Call before a folder is added as a project. By now, it may contain something else than at the time of the
 * user's answer, unless another project there is still in use.
 */
export async function forgetTrust({ catalog }: Stored, folder: string): Promise<void> {
  await loading
  const key = await keyOf(folder)
  if (!trusted.has(key)) return
  const folders = catalog.projects().map(({ location }) => locationHostPath(location))
  if ((await Promise.all(folders.map(keyOf))).includes(key)) return
  trusted.delete(key)
  save()
}

/** Call after the user has moved a project to another folder. */
export async function moveTrust(from: string, to: string): Promise<void> {
  const trust = trusted.get(from)
  if (trust) remember(await keyOf(to), trust)
}

function remember(key: string, trust: Trust): void {
  trusted.set(key, trust)
  save()
}

function extend(key: string, commits: readonly string[]): void {
  const trust = trusted.get(key)
  if (trust && commits.length > 0) remember(key, withCommits(trust, commits))
}

function save(): void {
  if (store) writeHostValue(store, STORED, Object.fromEntries(trusted))
}

/**
 * What the user has to trust before programs that the folder's files name may run. `appliesTo` is the folder
 * for which the answer counts. For a worktree, that is the main checkout. `branch` is a contributor's branch or
 * commit.
 */
export type Untrusted = { folder: string; appliesTo: string; branch?: string }

/** Returns undefined if the user trusts the folder. `startPoint` is what will be checked out there. */
export async function findUntrusted(
  folder: string,
  read: ReadGit,
  startPoint = 'HEAD',
): Promise<Untrusted | undefined> {
  await loading
  // In a missing folder, nothing can run.
  if ((await requireReachableFolder(folder)) === 'missing') return undefined
  const place = await realPath(folder)
  // No stranger has put the user's home folder there.
  if (place === (await realPath(homedir()))) return undefined
  const appliesTo = await keyOf(place)
  const trust = trusted.get(appliesTo)
  if (!trust) return { folder, appliesTo }
  const repository = await findRepository(place)
  if (!repository) return undefined

  const commits = await findCommits(read, place, startPoint)
  const added = commits.filter((commit) => !isCovered(trust, commit))
  for (const commit of added) {
    if (!(await hasForeignCommits(read, repository, trust, commit))) continue
    // The clone of a fork may have replaced the folder. Then ask about the whole repository.
    if (trust.remote && trust.remote !== (await trustRepository(read, place)).remote)
      return { folder, appliesTo }
    if (startPoint !== 'HEAD') return { folder, appliesTo, branch: startPoint }
    // Name the branch only if a yes to it covers the commit. It doesn't cover one that is being merged.
    const branch = await readBranchFromFile(repository).catch(() => undefined)
    const isOfBranch = branch && (await findCommits(read, place, branch)).includes(commit)
    return { folder, appliesTo, branch: isOfBranch ? branch : commit.slice(0, 12) }
  }
  // Remember the commits, because their branch may be deleted on the remote later.
  extend(appliesTo, added)
  return undefined
}

const FOLDER_NOT_TRUSTED = 'folder_not_trusted'

/** Newer clients ask the user and repeat their request. Older ones show the message. */
export const folderNotTrusted = ({ folder, ...untrusted }: Untrusted): HostError =>
  new HostError(
    409,
    FOLDER_NOT_TRUSTED,
    "Programs can't start here until you trust the files in this folder. Try again, and answer the question. If none appears, update Quorvane on this device.",
    { details: { projectLocation: nativeLocation(folder), ...untrusted } },
  )

export const isNotTrusted = (error: unknown): error is HostError =>
  error instanceof HostError && error.code === FOLDER_NOT_TRUSTED

async function keyOf(folder: string): Promise<string> {
  const place = await realPath(folder)
  const repository = await findRepository(place).catch(() => undefined)
  if (!repository) return place
  const root = (await mainCheckoutOf(repository)) ?? repository.root
  // Some people keep their settings in a repository that contains their whole home folder. Trusting that must
  // not include everything below.
  return isInside(root, await realPath(homedir())) ? place : root
}

/**
 * Returns the root of the main checkout if `root` is one of its worktrees. The repository has to list the
 * worktree, because the `.git` file of an unpacked folder can name any repository.
 */
async function mainCheckoutOf({ root, gitDir, commonDir }: Repository): Promise<string | undefined> {
  if (dirname(gitDir) !== join(commonDir, 'worktrees')) return undefined
  const listed = (await readForeignText(join(gitDir, 'gitdir')).catch(() => '')).trimEnd()
  if (listed === '' || (await realPath(dirname(resolve(gitDir, listed)))) !== root) return undefined
  const shared = await realPath(commonDir)
  return basename(shared) === '.git' ? dirname(shared) : shared
}

/** Returns the path itself if the folder is missing, or if its disk doesn't respond. */
async function realPath(path: string): Promise<string> {
  if ((await checkFolder(path)) !== 'there') return path
  return realpath(path).catch(() => path)
}
