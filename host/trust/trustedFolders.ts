import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { isInside } from '../files/projectPath.ts'
import { readForeignText } from '../files/readForeignFile.ts'
import { checkFolder, requireReachableFolder } from '../files/silentFolders.ts'
import { findRepository, type Repository } from '../git/repository.ts'
import { nativeLocation } from '../catalog/nativeLocation.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { contributorsBranch, type ReadGit } from './contributorsBranch.ts'

/*
 * Remembers in which folders the user trusts the files. One answer covers a whole repository with all its
 * worktrees and branches, except for those of contributors.
 */

type Stored = Pick<HostContext, 'store' | 'catalog'>

const STORED = 'trustedFolders'

/** Keyed by repository, or by folder outside of one: the contributors' branches that the user trusts, too. */
export const trusted = new Map<string, ReadonlySet<string>>()
let loading: Promise<unknown> = Promise.resolve()

/**
 * Reads the user's answers. Earlier versions never asked, so when this version starts for the first time, all
 * projects in which agents have worked count as trusted.
 */
export function loadTrustedFolders({ store, catalog }: Stored): void {
  const saved = readHostValue<Record<string, string[]>>(store, STORED)
  for (const [key, branches] of Object.entries(saved ?? {})) trusted.set(key, new Set(branches))
  if (saved) return
  const used = catalog.projects().filter(({ id }) => catalog.threadsOf(id).length > 0)
  loading = Promise.all(used.map(({ location }) => keyOf(locationHostPath(location)))).then((keys) => {
    // The user may have answered for another folder in the meantime.
    writeHostValue(store, STORED, readHostValue(store, STORED) ?? {})
    for (const key of keys) remember(store, key)
  })
}

/** Stores that the user trusts the files in a folder. `branch` is the contributor's branch that they allowed. */
export async function trustFolder(store: Store, folder: string, branch?: string): Promise<void> {
  remember(store, await keyOf(folder), branch)
}

/**
 * Call for a folder that the user has created here. Only covers the folder itself, because it may be inside of
 * a stranger's clone.
 */
export async function trustNewFolder(store: Store, folder: string): Promise<void> {
  remember(store, await realPath(folder))
}

/**
 * Call before a folder is added as a project. By now, it may contain something else than at the time of the
 * user's answer, unless another project there is still in use.
 */
export async function forgetTrust({ store, catalog }: Stored, folder: string): Promise<void> {
  await loading
  const key = await keyOf(folder)
  if (!trusted.has(key)) return
  const folders = catalog.projects().map(({ location }) => locationHostPath(location))
  if ((await Promise.all(folders.map(keyOf))).includes(key)) return
  trusted.delete(key)
  const { [key]: _forgotten, ...saved } = readHostValue<Record<string, string[]>>(store, STORED) ?? {}
  writeHostValue(store, STORED, saved)
}

/** Call after the user has moved a project to another folder. */
export async function moveTrust(store: Store, from: string, to: string): Promise<void> {
  const branches = trusted.get(from)
  if (branches) for (const branch of [undefined, ...branches]) await trustFolder(store, to, branch)
}

function remember(store: Store, key: string, branch?: string): void {
  const branches = new Set([...(trusted.get(key) ?? []), ...(branch ? [branch] : [])])
  trusted.set(key, branches)
  const saved = readHostValue<Record<string, string[]>>(store, STORED) ?? {}
  writeHostValue(store, STORED, { ...saved, [key]: [...branches] })
}

/**
 * What the user has to trust before programs that the folder's files name may run. `appliesTo` is the folder
 * for which the answer counts. For a worktree, that is the main checkout.
 */
export type Untrusted = { folder: string; appliesTo: string; branch?: string }

/** Returns undefined if the user trusts the folder. `startPoint` is what will be checked out there. */
export async function findUntrusted(
  folder: string,
  read: ReadGit,
  startPoint?: string,
): Promise<Untrusted | undefined> {
  await loading
  // In a missing folder, nothing can run.
  if ((await requireReachableFolder(folder)) === 'missing') return undefined
  const place = await realPath(folder)
  // No stranger has put the user's home folder there.
  if (place === (await realPath(homedir()))) return undefined
  const appliesTo = await keyOf(place)
  const branches = trusted.get(appliesTo)
  const branch = await contributorsBranch(read, folder, startPoint)
  if (branches && (branch === undefined || branches.has(branch))) return undefined
  return { folder, appliesTo, ...(branch && { branch }) }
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
