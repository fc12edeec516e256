import {
  projectLocationPath,
  type ProjectLocation,
} from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { runGit } from '../git/git.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { isSamePath, requireFolder } from './hostPath.ts'

/** Lets a project go on in the folder to which its files were moved. */
export async function relocateProject(
  host: HostContext,
  projectId: string,
  folder: string,
): Promise<Project> {
  const { catalog, events, signals } = host
  const project = catalog.project(projectId)
  if (!project) throw notFound('This project no longer exists.')
  const path = requireFolder(folder)
  const other = catalog
    .projects()
    .find(({ id, location }) => id !== projectId && isSamePath(projectLocationPath(location), path))
  if (other)
    throw new HostError(409, 'project_folder_taken', `The project "${other.name}" uses this folder already.`)

  const location: ProjectLocation = { kind: process.platform === 'win32' ? 'windows' : 'posix', path }
  const moved = { ...project, location }
  catalog.saveProject(moved)
  // Worktrees know where the main checkout was. Where there are none, this does nothing.
  await runGit(path, ['worktree', 'repair'])
  events.publish({ type: 'remote-projects-changed' })
  signals.filesChanged(location)
  return moved
}
