import { sep } from 'node:path'
import { runGit } from './git.ts'

/** The folders that hold nothing but what git ignores, as the system writes paths. */
export async function listIgnoredFolders(folder: string): Promise<string[]> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  return foldersAmong((await runGit(folder, args)).output.toString('utf8').split('\0'))
}

export const foldersAmong = (paths: readonly string[]) =>
  paths.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1).split('/').join(sep))
