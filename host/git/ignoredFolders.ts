import { dirname, join, sep } from 'node:path'
import { readForeignFile } from '../files/readForeignFile.ts'
import { runGit } from './git.ts'
import { findRepository, MAX_GIT_FILE_BYTES } from './repository.ts'

/** The folders that hold nothing but what git ignores, as the system writes paths. */
export async function listIgnoredFolders(folder: string): Promise<string[]> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  return foldersAmong((await runGit(folder, args)).output.toString('utf8').split('\0'))
}

/** More are looked up in less time by git. */
const MAX_LOOKED_UP = 20

/**
 * The same from what a status ignores, if there is one. That names a folder only if the folder itself is ignored, and not
 * one of which all contents are, such as a virtual environment.
 */
export async function foldersToLeaveOut(folder: string, ignored?: readonly string[]): Promise<string[]> {
  const repository = await findRepository(folder)
  if (!repository) return []
  const files = ignored?.filter((path) => !path.endsWith('/') && path.includes('/'))
  const parents = [...new Set(files?.map(dirname))]
  if (!ignored || parents.length > MAX_LOOKED_UP) return listIgnoredFolders(folder)
  if (parents.length === 0) return foldersAmong(ignored)
  // Git follows something in those that the index names.
  const index = await readForeignFile(join(repository.gitDir, 'index'), MAX_GIT_FILE_BYTES).catch(() =>
    Buffer.alloc(0),
  )
  const areMixed = parents.every((parent) => index.includes(`${repository.prefix}${parent}/`))
  return areMixed ? foldersAmong(ignored) : listIgnoredFolders(folder)
}

const foldersAmong = (paths: readonly string[]) =>
  paths.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1).split('/').join(sep))
