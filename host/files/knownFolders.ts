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
import { lookAt, requireAnswer } from './silentFolders.ts'

/** On another machine of the network, where no project lies. */
export function leadsToStrangers({ catalog }: HostContext, path: string): boolean {
  if (!isOnNetwork(path)) return false
  return !catalog.projects().some(({ location }) => isInside(locationHostPath(location), path))
}

/** Whether a path belongs to a project of this host or to one of its worktrees. */
async function isKnownFolder(host: HostContext, path: string): Promise<boolean> {
  const { catalog } = host
  if (leadsToStrangers(host, path)) return false
  await requireAnswer(path)
  const real = await realpath(path).catch(() => undefined)
  if (real === undefined || (await isPrivate(host, real))) return false
  // The home project stands for work without a folder, not for all that is at home.
  const all = catalog
    .projects()
    .flatMap(({ id, location }) => (id === HOME_PROJECT_ID ? [] : locationHostPath(location)))
  const holds = async (folder: string) => {
    const root = await realpath(folder).catch(() => undefined)
    return root !== undefined && isInside(root, real)
  }
  // Others may lie on a disk that sleeps, or is out of reach.
  for (const folder of all) if (isInside(folder, path) && (await holds(folder))) return true
  const found = await Promise.all(all.map(lookAt))
  const projects = all.filter((_folder, index) => found[index] === 'there')
  for (const folder of projects) if (await holds(folder)) return true
  const repository = await findRepository(real)
  if (!repository) return false
  for (const folder of projects) {
    const known = await findRepository(folder)
    if (!known || !isSamePath(known.commonDir, repository.commonDir)) continue
    // A project may be a part of its repository, and then only that part of each worktree belongs to it.
    if ((await listWorktrees(folder)).some(({ root }) => isInside(join(root, known.prefix), real)))
      return true
  }
  return false
}

/** Git's settings hold the passwords of remotes. The host's own folder holds its keys, and may lie in a project. */
async function isPrivate({ dataDir }: HostContext, real: string): Promise<boolean> {
  return /[\\/]\.git([\\/]|$)/i.test(real) || isInside(await realpath(dataDir), real)
}

/** Any folder could else be read as a project by naming it one. Only those who may add projects may do that. */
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

/** They only note where to look, which goes on by itself once a silent disk is back. */
const NOTING: ReadonlySet<string> = new Set(['gitWatchProject', 'gitWatchWorktrees'])

/** Adds this check to procedures, for every folder that their payloads name. */
export function onKnownFolders(host: HostContext, procedures: readonly Procedure[]): Procedure[] {
  return procedures.map(({ name, handle }) => ({
    name,
    async handle(payload, call) {
      const { projectLocation, worktreeLocation, worktreePaths = [] } = payload as Located
      const locations = [projectLocation, worktreeLocation].flatMap((location) => location ?? [])
      for (const path of [...locations.map(locationHostPath), ...worktreePaths]) {
        await requireKnownFolder(host, call.session, path)
        if (!NOTING.has(name)) await requireAnswer(path)
      }
      await refusePrivateFiles(host, call.session, payload as Located)
      return handle(payload, call)
    },
  }))
}

/** Given to those who may not open any folder: files of a project, but not those of git or of this host. */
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
    const real = leadsToStrangers(host, place) ? place : await realpath(place).catch(() => place)
    if (await isPrivate(host, real)) requireScope(session, 'projects:manage')
  }
}
