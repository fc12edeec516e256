import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import { findRepository } from '../git/repository.ts'
import { listWorktrees } from '../git/worktrees.ts'
import type { HostContext } from '../hostContext.ts'
import type { Procedure } from '../http/procedure.ts'
import { requireScope, type Session } from '../http/session.ts'
import { isOnNetwork, isSamePath } from './hostPath.ts'
import { isInside } from './projectPath.ts'
import { checkFolder, requireReachableFolder } from './silentFolders.ts'

/** Whether the path is on a network share outside all projects. */
export function isForeignNetworkPath({ catalog }: HostContext, path: string): boolean {
  if (!isOnNetwork(path)) return false
  return !catalog.projects().some(({ location }) => isInside(locationHostPath(location), path))
}

/** Whether a path belongs to a project of this host or to one of its worktrees. */
async function isKnownFolder(host: HostContext, path: string): Promise<boolean> {
  const { catalog } = host
  if (isForeignNetworkPath(host, path)) return false
  await requireReachableFolder(path)
  const real = await realpath(path).catch(() => undefined)
  if (real === undefined || (await isPrivate(host, real))) return false
  // The home project is for work without a folder. Leave it out, because it must not grant access to the
  // whole home folder.
  const all = catalog
    .projects()
    .flatMap(({ id, location }) => (id === HOME_PROJECT_ID ? [] : locationHostPath(location)))
  const holds = async (folder: string) => {
    const root = await realpath(folder).catch(() => undefined)
    return root !== undefined && isInside(root, real)
  }
  // Check the project that seems to contain the path first: other projects may be on a disk that is asleep or
  // unreachable.
  for (const folder of all) if (isInside(folder, path) && (await holds(folder))) return true
  const found = await Promise.all(all.map(checkFolder))
  const projects = all.filter((_folder, index) => found[index] === 'there')
  for (const folder of projects) if (await holds(folder)) return true
  const repository = await findRepository(real)
  if (!repository) return false
  for (const folder of projects) {
    const known = await findRepository(folder)
    if (!known || !isSamePath(known.commonDir, repository.commonDir)) continue
    // A project may be a subfolder of its repository. Then only the same subfolder of
    // each worktree belongs to it.
    if ((await listWorktrees(folder)).some(({ root }) => isInside(join(root, known.prefix), real)))
      return true
  }
  return false
}

/**
 * Whether the path is inside a `.git` folder, whose settings may hold passwords of remotes, or inside the
 * host's data folder, which holds its keys and may be inside a project.
 */
async function isPrivate({ dataDir }: HostContext, real: string): Promise<boolean> {
  return /[\\/]\.git([\\/]|$)/i.test(real) || isInside(await realpath(dataDir), real)
}

/**
 * Throws if the folder belongs to no project, unless the client may add projects. Other clients could
 * otherwise read any folder by sending its path as that of their project.
 */
export async function requireKnownFolder(host: HostContext, session: Session, path: string): Promise<void> {
  if (session.scopes.includes('projects:manage') || (await isKnownFolder(host, path))) return
  requireScope(session, 'projects:manage')
}

type Located = {
  projectLocation?: ProjectLocation
  worktreeLocation?: ProjectLocation
  worktreePaths?: readonly string[]
  path?: string
  filePath?: string
  untrackedPaths?: readonly string[]
}

/**
 * Procedures that only start to watch a folder. They are allowed while the folder's disk is unreachable,
 * because they take effect once the disk is back.
 */
const NOTING: ReadonlySet<string> = new Set(['gitWatchProject', 'gitWatchWorktrees'])

/** Makes procedures check whether the client may access the folders in their payload. */
export function withFolderChecks(host: HostContext, procedures: readonly Procedure[]): Procedure[] {
  return procedures.map(({ name, handle }) => ({
    name,
    async handle(payload, call) {
      const { projectLocation, worktreeLocation, worktreePaths = [] } = payload as Located
      const locations = [projectLocation, worktreeLocation].flatMap((location) => location ?? [])
      for (const path of [...locations.map(locationHostPath), ...worktreePaths]) {
        await requireKnownFolder(host, call.session, path)
        if (!NOTING.has(name)) await requireReachableFolder(path)
      }
      await refusePrivateFiles(host, call.session, payload as Located)
      return handle(payload, call)
    },
  }))
}

/**
 * Keeps clients that may not manage projects from reading Git's and the host's own files inside a project.
 */
export async function refusePrivateFiles(
  host: HostContext,
  session: Session,
  located: Located,
): Promise<void> {
  const { projectLocation, path, filePath, untrackedPaths = [] } = located
  if (!projectLocation || session.scopes.includes('projects:manage')) return
  for (const file of [path, filePath, ...untrackedPaths]) {
    if (file === undefined) continue
    const place = resolve(locationHostPath(projectLocation), file)
    const real = isForeignNetworkPath(host, place) ? place : await realpath(place).catch(() => place)
    if (await isPrivate(host, real)) requireScope(session, 'projects:manage')
  }
}
