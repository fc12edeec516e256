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
  describeCommits,
  findCommits,
  findForeignCommits,
  findProjectAddress,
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
/**
 * Folders with an answer from a version that didn't remember commits yet, while the host reads their commits. It
 * does this for each folder separately, because one slow disk must not delay the checks of the others.
 */
const adopting = new Map<string, Promise<void>>()
let store: Store | undefined

/** Reads the user's answers. Returns a function that ends their storage. */
export function loadTrustedFolders(host: Stored, read: ReadGit): () => void {
  store = host.store
  const saved = readHostValue<Record<string, Trust | null>>(store, STORED) ?? formerAnswers(host)
  for (const [folder, trust] of Object.entries(saved)) {
    if (trust) trusted.set(folder, trust)
    else adopting.set(folder, adopt(folder, read))
  }
  save()
  return () => {
    if (store === host.store) store = undefined
  }
}

/** The first versions never asked. All projects in which agents had worked by then count as trusted. */
function formerAnswers({ store, catalog }: Stored): Record<string, null> {
  const answers = readHostValue<object>(store, FORMERLY_STORED)
  const used = catalog.projects().filter(({ id }) => catalog.threadsOf(id).length > 0)
  const folders = answers ? Object.keys(answers) : used.map(({ location }) => locationHostPath(location))
  return Object.fromEntries(folders.map((folder) => [folder, null]))
}

async function adopt(folder: string, read: ReadGit): Promise<void> {
  const key = await keyOf(folder)
  // If the folder can't be read, the answer still counts.
  const trust = await trustNow(read, key).catch((): Trust => ({ commits: [] }))
  adopting.delete(folder)
  remember(key, trust)
}

/** Returns what the user trusts in a folder, and the key under which that is stored. */
async function findTrust(folder: string): Promise<{ key: string; trust: Trust | undefined }> {
  const key = await keyOf(folder)
  const isMeant = (other: string) => isInside(key, other) || isInside(other, folder)
  await Promise.all([...adopting].flatMap(([other, adopted]) => (isMeant(other) ? [adopted] : [])))
  return { key, trust: trusted.get(key) }
}

/**
 * Stores that the user trusts the files in a folder. If they were asked about a contributor's branch or commit,
 * `branch` is its name, and the answer only covers what it contains now.
 */
export async function trustFolder(read: ReadGit, folder: string, branch?: string): Promise<void> {
  const { key, trust } = await findTrust(folder)
  if (branch !== undefined && trust) extend(key, await findCommits(read, folder, branch))
  else remember(key, await trustNow(read, folder))
}

/** Returns what the user trusts by trusting a folder now. Outside of a repository, this works without Git. */
const trustNow = async (read: ReadGit, folder: string): Promise<Trust> =>
  (await checkFolder(folder)) === 'there' && (await findRepository(folder))
    ? trustRepository(read, folder)
    : { commits: [] }

/**
 * Trusts commits that come from another of the user's hosts. Does nothing if the user doesn't trust the repository
 * here.
 */
export const trustCommits = async (folder: string, commits: readonly string[]): Promise<void> =>
  extend((await findTrust(folder)).key, commits)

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
  const { key, trust } = await findTrust(folder)
  if (!trust) return
  const folders = catalog.projects().map(({ location }) => locationHostPath(location))
  if ((await Promise.all(folders.map(keyOf))).includes(key)) return
  trusted.delete(key)
  save()
}

/** Call after the user has moved a project to another folder. */
export async function moveTrust(from: string, to: string): Promise<void> {
  const { trust } = await findTrust(from)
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
  const unread = [...adopting.keys()].map((folder) => [folder, null] as const)
  if (store) writeHostValue(store, STORED, Object.fromEntries([...unread, ...trusted]))
}

/**
 * What the user has to trust before programs that the folder's files name may run. `appliesTo` is the folder
 * for which the answer counts. For a worktree, that is the main checkout. `branch` is a contributor's branch or
 * commit, and `commits` describes what strangers have added there.
 */
export type Untrusted = {
  folder: string
  appliesTo: string
  branch?: string
  commits?: Awaited<ReturnType<typeof describeCommits>>
}

/** Returns undefined if the user trusts the folder. `startPoint` is what will be checked out there. */
export async function findUntrusted(
  folder: string,
  read: ReadGit,
  startPoint = 'HEAD',
): Promise<Untrusted | undefined> {
  // In a missing folder, nothing can run.
  if ((await requireReachableFolder(folder)) === 'missing') return undefined
  const place = await realPath(folder)
  // No stranger has put the user's home folder there.
  if (place === (await realPath(homedir()))) return undefined
  const { key: appliesTo, trust } = await findTrust(folder)
  if (!trust) return { folder, appliesTo }
  const repository = await findRepository(place)
  if (!repository) return undefined

  const added = (await findCommits(read, place, startPoint)).filter((commit) => !isCovered(trust, commit))
  for (const commit of added) {
    const foreign = await findForeignCommits(read, repository, trust, commit)
    if (foreign.length === 0) continue
    // The clone of a fork may have replaced the folder. Then ask about the whole repository.
    if (trust.remote && trust.remote !== (await findProjectAddress(read, place))) return { folder, appliesTo }
    const commits = await describeCommits(read, place, foreign)
    if (startPoint !== 'HEAD') return { folder, appliesTo, branch: startPoint, commits }
    // Name the branch only if a yes to it covers the commit. It doesn't cover one that is being merged.
    const branch = await readBranchFromFile(repository).catch(() => undefined)
    const isOfBranch = branch && (await findCommits(read, place, branch)).includes(commit)
    return { folder, appliesTo, branch: isOfBranch ? branch : commit.slice(0, 12), commits }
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
