import { accessSync, constants, lstatSync, type Stats } from 'node:fs'
import { copyFile, mkdtemp, stat, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { discardFolder } from '../discardFolder.ts'
import { addNewFiles, ANY_LINE_ENDS, forgetNewFiles } from './addNewFiles.ts'
import { git } from './git.ts'
import { requireRepository } from './repository.ts'

/**
 * Snapshots leave out larger new files. These are mostly build results or data, and storing them would delay
 * every message to an agent.
 */
export const MAX_NEW_FILE_BYTES = 20 * 1024 * 1024

export type Snapshot = {
  tree: string
  /** Files that were in the folder, but that the snapshot leaves out. Folders end with a slash. */
  leftOut: string[]
}

/**
 * Stores the folder's current files as a tree, including new ones. Doesn't change the user's index or
 * branches. Ignored files and very large new ones are left out.
 */
export async function snapshotFolder(
  folder: string,
  maxNewFileBytes = MAX_NEW_FILE_BYTES,
  isOfLater: (path: string, changedAt: number) => Promise<boolean> = async () => false,
): Promise<Snapshot> {
  const take = () => takeSnapshot(folder, maxNewFileBytes, isOfLater)
  return take().catch((error: unknown) => {
    if (!forgetNewFiles(folder)) throw error
    return take()
  })
}

function takeSnapshot(
  folder: string,
  maxNewFileBytes: number,
  isOfLater: (path: string, changedAt: number) => Promise<boolean>,
): Promise<Snapshot> {
  return withPrivateIndex(folder, async (env) => {
    await git(folder, [...ANY_LINE_ENDS, 'add', '--update', '--', '.'], { env, isPrivate: true })
    const list = async (...options: string[]) => {
      const args = ['ls-files', '--others', '--exclude-standard', '-z', ...options]
      return (await git(folder, args, { env })).split('\0').filter(Boolean)
    }
    const [newFiles, ignored] = await Promise.all([list(), list('--ignored', '--directory')])
    const found = new Map<string, Stats>()
    for (const [index, path] of newFiles.entries()) {
      const stats = findFile(folder, path, maxNewFileBytes)
      if (stats) found.set(path, stats)
      // Checking the files synchronously is three times as fast as awaiting each of them. Let the host do
      // other work in between, because there may be thousands of files.
      if (index % 500 === 499) await nextTurn()
    }
    const later = await Promise.all(Array.from(found, ([path, { ctimeMs }]) => isOfLater(path, ctimeMs)))
    const kept = new Map([...found].filter((_file, index) => !later[index]))
    await addNewFiles(folder, kept, env)
    const tree = (await git(folder, ['write-tree'], { env })).trim()
    // If all files in a folder are ignored, but not the folder itself, Git lists the folder and then these
    // files. Only keep the files.
    const matched = ignored.filter(
      (path, index) => !(path.endsWith('/') && ignored[index + 1]?.startsWith(path)),
    )
    return { tree, leftOut: [...matched, ...newFiles.filter((path) => !kept.has(path))] }
  })
}

/**
 * Runs work with a copy of the index, so that the user's own doesn't change. The copy already contains the
 * state of most files, so Git needn't read these again.
 */
export async function withPrivateIndex<T>(
  folder: string,
  work: (env: { GIT_INDEX_FILE: string }) => Promise<T>,
): Promise<T> {
  const { gitDir } = await requireRepository(folder)
  // The index lists all files, so it is copied to a folder that other users of this machine can't read.
  const parent = await mkdtemp(join(tmpdir(), 'quorvane-index-'))
  const file = join(parent, 'index')
  // Ignore errors: before the first commit, there may be no index to copy.
  await copyIndex(join(gitDir, 'index'), file).catch(() => undefined)
  try {
    return await work({ GIT_INDEX_FILE: file })
  } finally {
    await discardFolder(parent)
  }
}

/**
 * Copies the index with its modification time. With a later time, Git would overlook changes: it considers a
 * file unchanged if it is older than the index and has the same size.
 */
async function copyIndex(from: string, to: string): Promise<void> {
  const { atime, mtimeMs } = await stat(from)
  await copyFile(from, to)
  await utimes(to, atime, Math.floor(mtimeMs / 1000))
}

/** Returns the file's stats if it belongs in the snapshot. */
function findFile(folder: string, path: string, maxBytes: number): Stats | undefined {
  // Skip nested repositories, whose paths end with a slash. They have their own history.
  if (path.endsWith('/')) return undefined
  try {
    const place = join(folder, path)
    const found = lstatSync(place)
    if (found.isSymbolicLink()) return found
    if (!found.isFile() || found.size > maxBytes) return undefined
    // Leave out unreadable files, which containers may create: a single one would make Git fail. Callers
    // without a size limit want all files, so they must get this error.
    if (maxBytes < Infinity) accessSync(place, constants.R_OK)
    return found
  } catch {
    return undefined
  }
}
