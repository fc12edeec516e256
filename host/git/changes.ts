import { lstat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { decodeLines } from '../files/textEncoding.ts'
import { requireInside } from '../files/projectPath.ts'
import { HostError } from '../http/hostError.ts'
import { git, LITERAL, runGit } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { stagedRenameSource } from './renames.ts'
import { findInTheWay, refuseToOverwrite, removeFiles } from './restoreFiles.ts'
import { stage } from './stage.ts'
import { listConflicts, listOpenConflicts, refuseConflictMarkers } from './unfinished.ts'

/* Stages, unstages and discards changes. Clients identify a renamed file by its new path only. */

export async function stageFile(folder: string, path: string): Promise<void> {
  await refuseConflictMarkers(folder, checkPath(folder, path))
  await stage(folder, [LITERAL, 'add', '--all', '--', path])
}

/**
 * Stages all changes. If `shown` is given, stages only these files, which the user has seen, because an agent
 * may be writing others at the same moment.
 *
 * Nested repositories are left out. Git would only commit a link to each of them, without its files, and
 * other people couldn't open it.
 */
export async function stageAll(
  folder: string,
  shown?: readonly string[],
  env?: { GIT_INDEX_FILE: string },
): Promise<void> {
  // Staging files with open conflicts would mark these as resolved.
  const open = await listOpenConflicts(folder)
  if (!shown) {
    const leftOut = [...open, ...(await listInnerRepositories(folder))]
    await stage(folder, ['add', '--all', '--', '.', ...leftOut.map(allBut)], { env })
    return
  }
  const wanted = new Set(shown)
  for (const path of open) wanted.delete(path)
  const args = ['ls-files', '--others', '--modified', '--exclude-standard', '-z']
  const listed = await runGit(folder, args, { env })
  if (listed.exitCode !== 0) throw new GitFailure(args, listed)
  // Keep names as bytes, since they may be in other encodings.
  const names = listed.output.toString('latin1').split('\0')
  const paths = names
    .filter((name) => !name.endsWith('/'))
    .map((name) => Buffer.from(name, 'latin1'))
    .filter((name) => wanted.has(decodeLines(name)))
  if (paths.length === 0) return
  const input = Buffer.concat(paths.flatMap((path) => [path, Buffer.alloc(1)]))
  await stage(folder, [LITERAL, 'add', '--all', ...FROM_INPUT], { input, env })
}

/** Lists nested repositories that aren't submodules. */
export async function listInnerRepositories(folder: string): Promise<string[]> {
  const added = (await git(folder, ['ls-files', '--others', '--exclude-standard', '-z'])).split('\0')
  return added.filter((path) => path.endsWith('/')).map((path) => path.slice(0, -1))
}

/** Reads paths from stdin, because a command line only has room for a few hundred. */
export const FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul'] as const

export async function unstageFile(folder: string, path: string): Promise<void> {
  const oldPath = await stagedRenameSource(folder, checkPath(folder, path))
  await reset(folder, oldPath === undefined ? [path] : [oldPath, path])
}

export async function unstageAll(folder: string, except: readonly string[] = []): Promise<void> {
  // Leave out files with conflicts. Unstaging would turn them into ordinary changes, whose conflict
  // markers could then be committed.
  const conflicts = await listConflicts(folder)
  const input = ['.', ...[...conflicts, ...except].map(allBut)].join('\0')
  await git(folder, ['reset', '--quiet', ...FROM_INPUT], { input })
}

const allBut = (path: string) => `:(exclude,literal)${path}`

/** Unstages files. Unlike `restore --staged`, this also works before the first commit. */
async function reset(folder: string, paths: readonly string[]): Promise<void> {
  await git(folder, [LITERAL, 'reset', '--quiet', '--', ...paths])
}

/**
 * The mode of submodules in the index. When Git restores the files of a repository, it leaves out those
 * inside its submodules.
 */
const SUBMODULE = '160000 '

/** Discards a file's unstaged changes. Deletes untracked files, unless they are ignored. */
export async function revertFile(folder: string, path: string): Promise<void> {
  const [announced] = await forgetAnnounced(folder, checkPath(folder, path))
  if (announced !== undefined) return removeFiles(folder, [announced])
  const followed = await git(folder, [LITERAL, 'ls-files', '--stage', '--', path])
  const isThere = async () => (await lstat(join(folder, path)).catch(() => undefined)) !== undefined
  // Git can't discard changes inside a submodule. But if the submodule's folder was deleted, Git restores it
  // as an empty folder.
  if (followed !== '' && !(followed.startsWith(SUBMODULE) && (await isThere()))) {
    await restore(folder, [path])
    return
  }
  if (followed === '') await git(folder, [LITERAL, 'clean', '--force', '--quiet', '--', path])
  if (!(await isThere())) return
  throw new HostError(409, 'revert_refused', leftAlone(path))
}

export const leftAlone = (path: string) => `"${path}" is ignored or a separate repository, so it was skipped.`

/**
 * Discards all unstaged changes. If `shown` is given, discards only the changes of these files, which the
 * user has seen, because an agent may be writing others at the same moment.
 */
export async function revertAll(folder: string, shown?: readonly string[]): Promise<void> {
  const among = shown && new Set(shown)
  const isMeant = (path: string) => path !== '' && (!among || among.has(path))
  // List new files before restoring any: a restored ignore file could turn further files into new
  // ones that the user didn't see.
  const added = (await git(folder, ['ls-files', '--others', '--exclude-standard', '-z'])).split('\0')
  const announced = await forgetAnnounced(folder, '.')
  // Leave out nested repositories, whose paths end with a slash.
  await removeFiles(
    folder,
    [...added, ...announced].filter((path) => isMeant(path) && !path.endsWith('/')),
  )
  // Git lists each change as the modes in the index and in the folder, and then the path.
  const diff = ['diff', '--raw', '--no-renames', '--relative', '--diff-filter=u', '-z']
  const changed = (await git(folder, diff)).split('\0')
  // As in `revertFile`, only restore submodules whose folder was deleted.
  const isSubmodule = (modes = '') => modes.startsWith(`:${SUBMODULE}${SUBMODULE}`)
  const isRestorable = (path: string, index: number) =>
    index % 2 === 1 && isMeant(path) && !isSubmodule(changed[index - 1])
  await restore(folder, changed.filter(isRestorable))
}

/**
 * Unstages files of which only the names were staged, with `git add -N`, and returns them. They count as new
 * files, but `git restore` would empty them.
 */
export async function forgetAnnounced(folder: string, path: string): Promise<string[]> {
  const how = ['--name-only', '--no-renames', '--relative', '--diff-filter=A', '-z']
  const args = [LITERAL, 'diff', ...how, '--', path]
  const announced = (await git(folder, args)).split('\0').filter(Boolean)
  if (announced.length > 0) await reset(folder, announced)
  return announced
}

async function restore(folder: string, paths: readonly string[]): Promise<void> {
  const inTheWay = await Promise.all(paths.map((path) => findInTheWay(folder, path)))
  const free = paths.filter((_path, index) => inTheWay[index] === undefined)
  if (free.length > 0) {
    await git(folder, [LITERAL, 'restore', '--worktree', ...FROM_INPUT], { input: free.join('\0') })
  }
  refuseToOverwrite(inTheWay)
}

/**
 * Throws if the path is outside the folder. Git accepts any path in the repository, of which
 * the project may be only a part.
 */
function checkPath(folder: string, path: string): string {
  requireInside(folder, resolve(folder, path))
  return path
}
