import { constants } from 'node:fs'
import { copyFile, lstat, mkdir, readlink, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { forEachLimited } from '../../renderer/contracts/helpers/forEachLimited.ts'
import { git } from './git.ts'

/** Limits open files, since installed dependencies can have fifty thousand. */
const FILES_AT_ONCE = 16

/**
 * Copies files that Git ignores but that the project needs, such as local settings, into a new worktree.
 * `prefix` is the project's subfolder in the repository, or empty if the project is the whole repository.
 */
export async function copyIgnoredFiles(
  from: string,
  to: string,
  { patterns, prefix }: { patterns: readonly string[]; prefix: string },
): Promise<void> {
  const pathspecs = patterns
    .map((pattern) => pattern.trim())
    .filter(Boolean)
    .flatMap((pattern) => pathspecsOf(pattern, prefix))
  if (pathspecs.length === 0) return
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '-z', '--', ...pathspecs]
  // Skip nested repositories and worktrees, whose paths end with a slash.
  const files = (await git(from, args)).split('\0').filter((file) => file !== '' && !file.endsWith('/'))
  const folders = new Set(files.map((file) => dirname(join(to, file))))
  for (const folder of folders) await mkdir(folder, { recursive: true })

  let failure: unknown
  await forEachLimited(files, FILES_AT_ONCE, (file) =>
    copyNew(join(from, file), join(to, file)).catch((error: unknown) => (failure ??= error)),
  )
  if (failure !== undefined) throw failure
}

async function copyNew(from: string, to: string): Promise<void> {
  try {
    if ((await lstat(from)).isSymbolicLink()) await symlink(await readlink(from), to)
    // Where the file system supports it, the copies share their data with the originals.
    else await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
  } catch (error) {
    // Skip files that the new branch has itself, that a running program has just deleted, or that the user
    // can't read, such as a container's.
    if (!['EEXIST', 'ENOENT', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
  }
}

/**
 * Converts a pattern to Git's pathspecs, with the rules of ignore files: a bare name matches in every folder,
 * and a folder includes its contents. Paths may be relative to the project or to its repository.
 */
function pathspecsOf(pattern: string, prefix: string): string[] {
  const path = pattern.replace(/^\/|\/$/g, '')
  const isBareName = !pattern.replace(/\/$/, '').includes('/')
  const places = isBareName ? [`**/${path}`] : [...new Set([path, `${prefix}${path}`])]
  return places.flatMap((place) => [`:(glob)${place}`, `:(glob)${place}/**`])
}
