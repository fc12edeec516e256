import { randomUUID } from 'node:crypto'
import { mkdirSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { projectLocationPath } from '../../renderer/contracts/records/projects/location.ts'
import {
  HOME_PROJECT_ID,
  ProjectSchema,
  type Project,
} from '../../renderer/contracts/records/projects/project.ts'
import type {
  ProjectCommand,
  ProjectCommandOf,
  ProjectCommandResult,
} from '../../renderer/contracts/records/projects/projectCommand.ts'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { rebaseChange } from '../../renderer/contracts/settings/rebaseChange.ts'
import { refuseOvertaken } from '../events/refuseOvertaken.ts'
import { removeProjectExperiments } from '../experiments/experimentStore.ts'
import { storeFormerNotes, restoreFormerNotes } from '../files/formerNotes.ts'
import { isSamePath, requireFolder } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { forgetSecrets } from '../mcp/serverSecrets.ts'
import { createMemories } from '../memory/memories.ts'
import { inBatches } from '../store/inBatches.ts'
import { nativeLocation } from './nativeLocation.ts'
import { moveBeside } from './reorder.ts'

/**
 * Applies a change to the project list. Must stay synchronous, because the same transaction stores the
 * answer, which the client gets again if it repeats the request.
 */
export function applyProjectCommand(
  host: HostContext,
  command: Exclude<ProjectCommand, { kind: 'clone' }>,
): ProjectCommandResult {
  const { catalog } = host
  switch (command.kind) {
    case 'add-existing':
      return addFolder(host, command.path, command)
    case 'create':
      return addFolder(host, makeFolder(command.parentPath, command.name), command)
    case 'remove':
      requireSeenThreads(host, command)
      removeProject(host, command.projectId)
      return {}
    case 'update':
      return { project: save(host, updated(requireProject(host, command.projectId), command)) }
    case 'set-draft-config': {
      const project = requireProject(host, command.projectId)
      return { project: save(host, { ...project, lastDraftConfig: command.lastDraftConfig }) }
    }
    case 'set-workspace': {
      const project = requireProject(host, command.projectId)
      return { project: save(host, patched(project, { workspaceId: command.workspaceId })) }
    }
    case 'reorder': {
      const ids = catalog.projects().map(({ id }) => id)
      catalog.orderProjects(moveBeside(ids, [command.projectId], command.targetProjectId, command.placement))
      return {}
    }
    default:
      return command satisfies never
  }
}

/**
 * Creates the built-in project for work that doesn't belong to any folder. If the user's home has moved,
 * updates the project's location.
 */
export function ensureHomeProject({ catalog }: HostContext): void {
  const known = catalog.project(HOME_PROJECT_ID)
  const location = nativeLocation(homedir())
  if (known && projectLocationPath(known.location) === homedir()) return
  const createdAt = new Date().toISOString()
  catalog.saveProject({ id: HOME_PROJECT_ID, name: 'Home', disabled: true, createdAt, ...known, location })
}

/** Adds a folder as a project, unless it is one already. */
export function addFolder(
  host: HostContext,
  folder: string,
  { name, workspaceId, ghAccount }: Partial<Pick<Project, 'name' | 'workspaceId' | 'ghAccount'>> = {},
): ProjectCommandResult {
  const path = requireFolder(folder)
  // Compare the real path as well, because the user may reach the same folder through a link, or write it in
  // another case on a disk that ignores case.
  const names = [path, realpathSync.native(path)]
  const projects = host.catalog.projects()
  const known = projects.find(
    ({ id, location }) =>
      id !== HOME_PROJECT_ID && names.some((one) => isSamePath(projectLocationPath(location), one)),
  )
  if (known) return { project: known, created: false }
  const project = save(host, {
    id: randomUUID(),
    name: name && name !== basename(path) ? name : folderProjectName(path, projects),
    location: nativeLocation(path),
    ...(workspaceId && { workspaceId }),
    ...(ghAccount && { ghAccount }),
    createdAt: new Date().toISOString(),
  })
  createMemories(host.store).joinProject(project.id, path)
  restoreFormerNotes(host.store, project.id, path)
  return { project, created: true }
}

/**
 * Returns the name for a folder's new project. If another project has that name already, a parent folder that
 * only the new one has is added, as in "api (shop)".
 */
function folderProjectName(path: string, projects: readonly Project[]): string {
  const folderName = basename(path) || path
  const names = new Set(projects.map(({ name }) => name))
  if (!names.has(folderName)) return folderName
  const foldersOf = (folder: string) => dirname(folder).split(/[\\/]/)
  const theirs = new Set(
    projects.flatMap(({ location }) => {
      const other = projectLocationPath(location)
      return basename(other) === folderName ? foldersOf(other) : []
    }),
  )
  const newNames = foldersOf(path).map((folder) => (theirs.has(folder) ? '' : `${folderName} (${folder})`))
  return newNames.findLast((name) => name && !names.has(name)) ?? folderName
}

function makeFolder(parentPath: string, name: string): string {
  if (name === '.' || name === '..' || /[/\\\0]/.test(name)) {
    throw new HostError(422, 'invalid_project_name', `"${name}" is not a valid name for a folder.`)
  }
  const folder = join(requireFolder(parentPath), name)
  try {
    mkdirSync(folder)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'EEXIST') throw new HostError(422, 'project_folder_exists', `${folder} already exists.`)
    throw new HostError(
      422,
      'project_directory_failed',
      `The folder ${folder} could not be created (${code}).`,
    )
  }
  return folder
}

/**
 * Call before a project is removed. Deletes most of its threads, because a single transaction for thousands of
 * them would stop the host for seconds.
 */
export async function removeThreadsOfProject(
  host: HostContext,
  command: ProjectCommandOf<'remove'>,
): Promise<void> {
  const ids = requireSeenThreads(host, command)
  await inBatches(host.store, ids, (batch) => removeThreads(host, batch))
}

/** Throws if somebody has written in one of the project's threads since the user looked. Returns their ids. */
function requireSeenThreads(host: HostContext, { projectId, asSeen }: ProjectCommandOf<'remove'>): string[] {
  const ids = host.catalog.threadsOf(projectId).map(({ id }) => id)
  refuseOvertaken(host, asSeen, ids)
  return ids
}

function removeThreads({ catalog, signals }: HostContext, ids: readonly string[]): void {
  for (const id of ids) {
    catalog.removeThread(id)
    signals.threadRemoved(id)
  }
}

function removeProject(host: HostContext, projectId: string): void {
  const { catalog, store } = host
  removeProjectExperiments(store, projectId)
  removeThreads(
    host,
    catalog.threadsOf(projectId).map(({ id }) => id),
  )
  const project = catalog.project(projectId)
  if (project) {
    const path = projectLocationPath(project.location)
    createMemories(store).leaveProject(projectId, path)
    storeFormerNotes(store, projectId, path)
  }
  forgetSecrets(host, { kind: 'project', projectId })
  catalog.removeProject(projectId)
}

function requireProject({ catalog }: HostContext, id: string): Project {
  const project = catalog.project(id)
  if (project) return project
  throw new HostError(404, 'project_not_found', 'This project no longer exists.')
}

/**
 * Applies a client's change to a project. If other clients have changed the project's scripts since this
 * client read them, their changes are kept, unless both have changed the same property of a script.
 */
function updated(project: Project, { patch, scriptsBefore }: ProjectCommandOf<'update'>): Project {
  if (!scriptsBefore || !isRecord(patch.scripts)) return patched(project, patch)
  const [mine, before, theirs] = [patch.scripts, scriptsBefore, project.scripts].map((scripts) => ({
    actions: [],
    ...scripts,
  }))
  return patched(project, { ...patch, scripts: rebaseChange(mine, before, theirs) })
}

/** Merges a patch into the project. Null removes a property. The id and the creation date can't change. */
function patched(project: Project, patch: Record<string, unknown>): Project {
  const merged = { ...project, ...patch, id: project.id, createdAt: project.createdAt }
  const kept = Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== null))
  const checked = ProjectSchema.safeParse(kept)
  if (checked.success) return checked.data
  throw new HostError(
    400,
    'invalid_request',
    `The change does not fit a project: ${checked.error.issues[0]?.message}`,
  )
}

function save({ catalog }: HostContext, project: Project): Project {
  catalog.saveProject(project)
  return project
}
