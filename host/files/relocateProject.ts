import { existsSync, realpathSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { readForeignText } from './readForeignFile.ts'
import {
  projectLocationPath,
  type ProjectLocation,
} from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { FileCheckpoints } from '../git/fileCheckpoints.ts'
import { runGit } from '../git/git.ts'
import { findRepository } from '../git/repository.ts'
import { rootOf } from '../git/worktrees.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { moveTrust } from '../trust/trustedFolders.ts'
import { isSamePath, requireFolder, requireFullPath } from './hostPath.ts'
import { isInside } from './projectPath.ts'
import { requireReachableFolder } from './silentFolders.ts'

/** Moves a project to another folder after the user has moved its files there. */
export async function relocateProject(
  host: HostContext,
  projectId: string,
  folder: string,
): Promise<Project> {
  const { catalog, events, signals, store } = host
  const project = catalog.project(projectId)
  if (!project) throw notFound('This project no longer exists.')
  await requireReachableFolder(requireFullPath(folder))
  const path = requireFolder(folder)
  const other = catalog
    .projects()
    .find(({ id, location }) => id !== projectId && isSamePath(projectLocationPath(location), path))
  if (other)
    throw new HostError(409, 'project_folder_taken', `The project "${other.name}" already uses this folder.`)

  const location: ProjectLocation = { kind: process.platform === 'win32' ? 'windows' : 'posix', path }
  const moved = { ...project, location }
  // The project may be a subfolder of its repository, while worktrees are located
  // relative to the repository's root.
  const repository = (await findRepository(path)) ?? { prefix: '' }
  const [formerRoot, root] = [
    rootOf(projectLocationPath(project.location), repository),
    rootOf(path, repository),
  ]
  const placeNow = followFolder(formerRoot, root)
  store.transaction(() => {
    catalog.saveProject(moved)
    for (const thread of catalog.threadsOf(projectId)) {
      const worktreePath = thread.worktreePath && placeNow(thread.worktreePath)
      if (worktreePath) catalog.saveThread({ ...thread, worktreePath })
    }
    new FileCheckpoints(store).followProject(projectId, placeNow)
  })
  await moveTrust(formerRoot, root)
  // Worktrees and the main checkout store each other's absolute paths, so both need repair after the move.
  // Does nothing if there are no worktrees.
  const { output } = await runGit(path, ['worktree', 'list', '--porcelain'])
  const listed = [...output.toString().matchAll(/^worktree (.+)$/gm)].flatMap(([, place]) => place ?? [])
  const worktrees = listed.flatMap((place) => placeNow(place) ?? [])
  for (const worktree of worktrees) await leadToMovedRepository(worktree, placeNow)
  await runGit(path, ['worktree', 'repair', ...worktrees])
  events.publish({ type: 'remote-projects-changed' })
  events.publish({ type: 'remote-threads-changed' })
  signals.filesChanged(location)
  return moved
}

/**
 * Points a worktree to the repository's new location. If the user copied the project instead of moving it,
 * the old repository still exists, and commits would go there and be lost when the user deletes it.
 */
async function leadToMovedRepository(
  worktree: string,
  placeNow: (place: string) => string | undefined,
): Promise<void> {
  const file = join(worktree, '.git')
  const text = await readForeignText(file).catch(() => '')
  const target = /^gitdir: (.+)$/m.exec(text)?.[1]?.trim()
  const now = target && placeNow(resolve(worktree, target))
  if (now) await writeFile(file, `gitdir: ${now}\n`)
}

/**
 * Returns a function that maps a path in the project's former folder to the new one. It returns undefined for
 * paths outside the former folder, and for those that don't exist in the new one.
 */
function followFolder(former: string, folder: string) {
  const parent = dirname(former)
  // Git prints paths with all links resolved, so also look for the project's former path in that form.
  const names = [former, ...(existsSync(parent) ? [join(realpathSync(parent), basename(former))] : [])]
  return (place: string): string | undefined => {
    const name = names.find((each) => isInside(each, place))
    const now = name && join(folder, relative(name, place))
    return now && existsSync(now) ? now : undefined
  }
}
