import { dirname, join, sep } from 'node:path'
import { readForeignFile } from '../files/readForeignFile.ts'
import { decodeLines } from '../files/textEncoding.ts'
import { runGit } from './git.ts'
import { findRepository, MAX_GIT_FILE_BYTES } from './repository.ts'

/** Lists ignored files, and folders that contain only ignored files, which end with a slash. */
export async function listIgnored(folder: string): Promise<string[]> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  return decodeLines((await runGit(folder, args)).output)
    .split('\0')
    .filter(Boolean)
}

/** Lists the folders that contain only ignored files, with the system's path separators. */
export const listIgnoredFolders = async (folder: string): Promise<string[]> =>
  foldersAmong(await listIgnored(folder))

/**
 * Up to this number of folders, the host itself checks whether all files in a folder are ignored. If there
 * are more, asking Git is faster.
 */
const MAX_LOOKED_UP = 20

/**
 * Returns the same as `listIgnoredFolders`, but takes the ignored paths from an earlier status if possible,
 * to avoid another call to Git. That isn't possible if all files in a folder are ignored, but not the folder
 * itself, as in a Python virtual environment: the status then only lists the files.
 */
export async function foldersToLeaveOut(folder: string, ignored?: readonly string[]): Promise<string[]> {
  const repository = await findRepository(folder)
  if (!repository) return []
  const files = ignored?.filter((path) => !path.endsWith('/') && path.includes('/'))
  const parents = [...new Set(files?.map(dirname))]
  if (!ignored || parents.length > MAX_LOOKED_UP) return listIgnoredFolders(folder)
  if (parents.length === 0) return foldersAmong(ignored)
  // If the index mentions a folder, Git tracks something inside, so the folder isn't ignored as a whole.
  const index = await readForeignFile(join(repository.gitDir, 'index'), MAX_GIT_FILE_BYTES).catch(() =>
    Buffer.alloc(0),
  )
  const areMixed = parents.every((parent) => index.includes(`${repository.prefix}${parent}/`))
  return areMixed ? foldersAmong(ignored) : listIgnoredFolders(folder)
}

const foldersAmong = (paths: readonly string[]) =>
  paths.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1).split('/').join(sep))
