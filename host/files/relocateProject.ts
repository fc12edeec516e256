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
import { isSamePath, requireFolder, requireFullPath } from './hostPath.ts'
import { isInside } from './projectPath.ts'
import { requireAnswer } from './silentFolders.ts'

/** Lets a project go on in the folder to which its files were moved. */
export async function relocateProject(
  host: HostContext,
  projectId: string,
  folder: string,
): Promise<Project> {
  const { catalog, events, signals, store } = host
  const project = catalog.project(projectId)
  if (!project) throw notFound('This project no longer exists.')
  await requireAnswer(requireFullPath(folder))
  const path = requireFolder(folder)
  const other = catalog
    .projects()
    .find(({ id, location }) => id !== projectId && isSamePath(projectLocationPath(location), path))
  if (other)
    throw new HostError(409, 'project_folder_taken', `The project "${other.name}" uses this folder already.`)

  const location: ProjectLocation = { kind: process.platform === 'win32' ? 'windows' : 'posix', path }
  const moved = { ...project, location }
  // It may be a part of its repository, whose worktrees lie beside it.
  const repository = (await findRepository(path)) ?? { prefix: '' }
  const placeNow = followFolder(
    rootOf(projectLocationPath(project.location), repository),
    rootOf(path, repository),
  )
  store.transaction(() => {
    catalog.saveProject(moved)
    for (const thread of catalog.threadsOf(projectId)) {
      const worktreePath = thread.worktreePath && placeNow(thread.worktreePath)
      if (worktreePath) catalog.saveThread({ ...thread, worktreePath })
    }
    new FileCheckpoints(store).followProject(projectId, placeNow)
  })
  // Worktrees know where the main checkout was, and it knows them by their old places. Where there are none, this does
  // nothing.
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

/** The former folder still stands where its files were copied: commits would go there, and be deleted with it. */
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

/** Where something is that lay in a folder which has moved. Nothing for what lay elsewhere, or didn't come along. */
function followFolder(former: string, folder: string) {
  const parent = dirname(former)
  // Git tells where a folder really is.
  const names = [former, ...(existsSync(parent) ? [join(realpathSync(parent), basename(former))] : [])]
  return (place: string): string | undefined => {
    const name = names.find((each) => isInside(each, place))
    const now = name && join(folder, relative(name, place))
    return now && existsSync(now) ? now : undefined
  }
}
