import {
  locationAtPath,
  type ProjectLocation,
  projectLocationsEqual,
} from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'
import type { FilesPanelContext } from '../panels/panelState.ts'

/** The folder that the file tree and the editor work in: a project, or one of its worktrees. */
export type FilesRootContext = {
  projectId: string
  projectName: string
  projectLocation: ProjectLocation
  rootLabel: string
  worktreePath?: string
  /** The paired host on which the project is. */
  remoteServerId?: string
}

export function makeFilesRootContext(
  project: Project,
  worktreePath?: string | null,
  rootLabel?: string | null,
): FilesRootContext {
  const { id, name, location, remoteServerId } = project
  const root = { projectId: id, projectName: name, ...(remoteServerId && { remoteServerId }) }
  if (!worktreePath) return { ...root, projectLocation: location, rootLabel: name }
  return {
    ...root,
    projectLocation: locationAtPath(location, worktreePath),
    rootLabel: rootLabel || pathBaseName(worktreePath) || name,
    worktreePath,
  }
}

/**
 * Whether both roots are the same folder. Also compares their locations, because a project's folder may have
 * moved, and the editor must not keep saving to the old one.
 */
export function isSameFilesRoot(a: FilesRootContext | null, b: FilesRootContext | null): boolean {
  if (!a || !b) return a === b
  return (
    a.projectId === b.projectId &&
    a.worktreePath === b.worktreePath &&
    a.remoteServerId === b.remoteServerId &&
    projectLocationsEqual(a.projectLocation, b.projectLocation)
  )
}

/** Returns the folder that the files panel shows. Null if its project no longer exists. */
export function resolveFilesRootContext(
  context: FilesPanelContext | null,
  projects: readonly Project[],
): FilesRootContext | null {
  const project = context && projects.find(({ id }) => id === context.projectId)
  return project
    ? { ...makeFilesRootContext(project, context.worktreePath), rootLabel: context.rootLabel }
    : null
}
