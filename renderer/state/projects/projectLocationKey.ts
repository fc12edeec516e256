import { projectLocationPath, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import type { PathCaseOptions } from '../app/env.ts'

type Located = { id?: string; location: ProjectLocation; remoteServerId?: string | undefined }

/**
 * Returns the same key for projects in the same folder of the same machine. A home project stands for work
 * outside any folder, so its key differs from that of a project in the user's home folder.
 */
export function projectLocationKey(project: Located, { caseInsensitivePosix }: PathCaseOptions): string {
  if (isHomeProjectId(project.id)) return JSON.stringify(['home', project.id])
  const { location } = project
  const machine = project.remoteServerId ?? location.remoteServerId ?? ''
  if (location.kind === 'wsl') {
    return JSON.stringify([machine, 'wsl', location.distro, location.linuxPath, location.uncPath])
  }
  const ignoresCase = location.kind === 'posix' && caseInsensitivePosix
  return JSON.stringify([machine, location.kind, ignoresCase ? location.path.toLowerCase() : location.path])
}

/** Whether another project already uses the folder. */
export function projectLocationConflicts(
  projects: readonly (Located & { id: string })[],
  projectId: string,
  location: ProjectLocation,
  options: PathCaseOptions,
): boolean {
  const moved = projects.find(({ id }) => id === projectId)
  const key = projectLocationKey({ ...moved, location }, options)
  return projects.some((project) => project.id !== projectId && projectLocationKey(project, options) === key)
}

/** The last segment of the folder's path. */
export function defaultProjectName(location: ProjectLocation): string {
  const path = projectLocationPath(location)
  return path.split(/[\\/]/).findLast((segment) => segment !== '') ?? path
}
