import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { forEachLimited } from '../../renderer/contracts/helpers/forEachLimited.ts'
import { HostError } from '../http/hostError.ts'
import { git, LITERAL } from './git.ts'
import { snapshotFolder, withPrivateIndex, type Snapshot } from './snapshotFolder.ts'

/**
 * Restores the folder's files from a snapshot, or only the given ones. Doesn't change ignored
 * files, the index or branches.
 */
export async function restoreFiles(
  folder: string,
  snapshot: Snapshot,
  only?: ReadonlySet<string>,
): Promise<void> {
  const { tree } = snapshot
  const all = await changesToRestore(folder, await snapshotFolder(folder), snapshot)
  const changes = all.filter(({ path }) => !only || only.has(path))
  const added = changes.flatMap(({ path, isGone }) => (isGone ? path : []))
  const wanted = changes.flatMap(({ path, isGone }) => (isGone ? [] : path))
  const leaving = new Set(added)
  const inTheWay = await Promise.all(wanted.map((path) => findInTheWay(folder, path, leaving)))
  refuseToOverwrite(inTheWay)
  await removeFiles(folder, added)
  if (wanted.length === 0) return
  await withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', tree], { env, isPrivate: true })
    await git(folder, [LITERAL, 'checkout-index', '--force', '-z', '--stdin'], {
      env,
      isPrivate: true,
      input: wanted.join('\0'),
    })
  })
}

/**
 * Returns the files to write or delete in order to restore a snapshot. Excludes files that one of the two
 * states leaves out because they were ignored or too large then. These only seem to be new or deleted, and no
 * snapshot has the contents that they had at that time.
 */
export async function changesToRestore(
  folder: string,
  present: Snapshot,
  wanted: Snapshot,
): Promise<{ path: string; isGone: boolean }[]> {
  const [leftOutNow, leftOutThen] = [new Set(present.leftOut), new Set(wanted.leftOut)]
  const changes = await changesBetween(folder, present.tree, wanted.tree)
  const kept = await Promise.all(
    changes.map(async ({ path, isGone }) =>
      isGone ? isAmong(leftOutThen, path) : isAmong(leftOutNow, path) && isThere(join(folder, path)),
    ),
  )
  return changes.filter((_change, index) => !kept[index])
}

/**
 * Returns the files below the folder that differ between two trees. `isGone` is set if
 * the second tree lacks the file.
 */
export async function changesBetween(
  folder: string,
  from: string,
  to: string,
): Promise<{ path: string; isGone: boolean }[]> {
  if (from === to) return []
  const args = ['diff-tree', '-r', '-z', '--name-status', '--no-renames', '--relative', from, to]
  const fields = (await git(folder, args)).split('\0')
  return fields.flatMap((path, index) =>
    index % 2 === 1 && path !== '' ? { path, isGone: fields[index - 1] === 'D' } : [],
  )
}

const isThere = (place: string) =>
  lstat(place).then(
    () => true,
    () => false,
  )

function isAmong(paths: ReadonlySet<string>, path: string): boolean {
  for (let parent = dirname(path); parent !== '.'; parent = dirname(parent)) {
    if (paths.has(`${parent}/`)) return true
  }
  return paths.has(path) || paths.has('./')
}

/**
 * Returns what Git would silently delete to write the file `path`. For `a/b`, that is a file `a`, or a folder
 * `a/b` with files. Files in `leaving` don't count, because the caller deletes them anyway.
 */
export async function findInTheWay(
  folder: string,
  path: string,
  leaving: ReadonlySet<string> = new Set(),
): Promise<string | undefined> {
  for (let parent = dirname(path); parent !== '.'; parent = dirname(parent)) {
    const found = await lstat(join(folder, parent)).catch(() => undefined)
    if (found?.isDirectory()) break
    if (found) return leaving.has(parent) ? undefined : parent
  }
  const found = await lstat(join(folder, path)).catch(() => undefined)
  if (!found?.isDirectory()) return undefined
  const entries = await readdir(join(folder, path), { recursive: true, withFileTypes: true })
  const isStaying = entries.some(
    (entry) => !entry.isDirectory() && !leaving.has(relative(folder, join(entry.parentPath, entry.name))),
  )
  return isStaying ? path : undefined
}

export function refuseToOverwrite(inTheWay: readonly (string | undefined)[]): void {
  const paths = [...new Set(inTheWay.filter((path) => path !== undefined))]
  if (paths.length === 0) return
  throw new HostError(
    409,
    'revert_refused',
    `Deleted files can't come back where others are by now. Move these away first:\n${paths.join('\n')}`,
  )
}

/**
 * How many files to delete at once. There may be fifty thousand: without an ignore file, installed
 * dependencies count as new files.
 */
const FILES_AT_ONCE = 16

/** Deletes files, and also the folders that become empty, because Git doesn't track folders. */
export async function removeFiles(folder: string, paths: readonly string[]): Promise<void> {
  let failure: unknown
  await forEachLimited(paths, FILES_AT_ONCE, (path) =>
    rm(join(folder, path), { force: true }).catch((error: unknown) => (failure ??= error)),
  )
  const left = new Set<string>()
  for (const path of paths) {
    for (let parent = dirname(path); parent !== '.' && !left.has(parent); parent = dirname(parent))
      left.add(parent)
  }
  // Start with the innermost folders, which have the longest paths. Folders that aren't empty stay.
  for (const parent of [...left].sort((a, b) => b.length - a.length)) {
    await rmdir(join(folder, parent)).catch(() => undefined)
  }
  if (failure !== undefined) throw failure
}
