import type { Dirent } from 'node:fs'
import { opendir, readdir, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { ProjectTreeEntry } from '../../renderer/contracts/records/projects/projectFile.ts'
import { fileError } from './fileError.ts'
import { inDisplayOrder } from './displayOrder.ts'
import { isInside, resolveProjectPath } from './projectPath.ts'

/** Git's internal folder isn't shown. */
const HIDDEN = '.git'
/** Each folder is held open while it is read, and the system limits the number of open files. */
const FOLDERS_AT_ONCE = 100

/** Lists one folder of a project for the file tree. */
export async function listTree(
  location: ProjectLocation,
  directoryPath: string,
): Promise<ProjectTreeEntry[]> {
  const folder = await resolveProjectPath(location, directoryPath)
  const root = await resolveProjectPath(location, '')
  const found = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    throw fileError(error, directoryPath)
  })
  const shown = found.filter(({ name }) => name !== HIDDEN)
  const describe = async (entry: Dirent): Promise<ProjectTreeEntry> => {
    const place = join(folder, entry.name)
    const path = directoryPath === '' ? entry.name : `${directoryPath.replace(/\/$/, '')}/${entry.name}`
    const isFolder = entry.isDirectory() || (await isLinkedFolder(entry, place, root))
    if (!isFolder) return { name: entry.name, path, type: 'file' }
    return { name: entry.name, path, type: 'directory', hasChildren: await hasChildren(place) }
  }
  const entries: ProjectTreeEntry[] = []
  for (let from = 0; from < shown.length; from += FOLDERS_AT_ONCE) {
    entries.push(...(await Promise.all(shown.slice(from, from + FOLDERS_AT_ONCE).map(describe))))
  }
  return inDisplayOrder(entries)
}

/**
 * Whether the entry links to a folder within the project. Links that lead outside can't be
 * opened, so they are shown as files.
 */
async function isLinkedFolder(entry: Dirent, place: string, root: string): Promise<boolean> {
  if (!entry.isSymbolicLink()) return false
  const target = await realpath(place).catch(() => undefined)
  return target !== undefined && isInside(root, target) && (await stat(target)).isDirectory()
}

async function hasChildren(folder: string): Promise<boolean> {
  try {
    for await (const { name } of await opendir(folder)) if (name !== HIDDEN) return true
  } catch {
    // An unreadable folder is shown as empty.
  }
  return false
}
