import { accessSync, constants, lstatSync, type Stats } from 'node:fs'
import { copyFile, mkdtemp, stat, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { discardFolder } from '../discardFolder.ts'
import { addNewFiles, ANY_LINE_ENDS, forgetNewFiles } from './addNewFiles.ts'
import { git } from './git.ts'
import { requireRepository } from './repository.ts'

/** Larger new files are mostly results of a build or data, and would hold up every message. */
const MAX_NEW_FILE_BYTES = 20 * 1024 * 1024

export type Snapshot = {
  tree: string
  /** What was there but is not in the tree. Folders end with a slash. */
  leftOut: string[]
}

/**
 * Keeps the folder's files as they are now, new ones included. The user's index and branches are not touched.
 * Ignored files and very large new ones are left out.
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
      // Looking one by one is three times as quick as waiting for all, but thousands would hold up the whole host.
      if (index % 500 === 499) await nextTurn()
    }
    const later = await Promise.all(Array.from(found, ([path, { ctimeMs }]) => isOfLater(path, ctimeMs)))
    const kept = new Map([...found].filter((_file, index) => !later[index]))
    await addNewFiles(folder, kept, env)
    const tree = (await git(folder, ['write-tree'], { env })).trim()
    // A folder that merely holds nothing but ignored files is listed too, right before them.
    const matched = ignored.filter(
      (path, index) => !(path.endsWith('/') && ignored[index + 1]?.startsWith(path)),
    )
    return { tree, leftOut: [...matched, ...newFiles.filter((path) => !kept.has(path))] }
  })
}

/** Runs git with a copy of the index, which knows already what most files hold. */
export async function withPrivateIndex<T>(
  folder: string,
  work: (env: { GIT_INDEX_FILE: string }) => Promise<T>,
): Promise<T> {
  const { gitDir } = await requireRepository(folder)
  // It names all files, which is nobody else's business: this folder is closed to other users of the machine.
  const parent = await mkdtemp(join(tmpdir(), 'quorvane-index-'))
  const file = join(parent, 'index')
  // Before the first commit there may be none.
  await copyIndex(join(gitDir, 'index'), file).catch(() => undefined)
  try {
    return await work({ GIT_INDEX_FILE: file })
  } finally {
    await discardFolder(parent)
  }
}

/** With its time: git takes a file for unchanged that was written before the index and has the same size. */
async function copyIndex(from: string, to: string): Promise<void> {
  const { atime, mtimeMs } = await stat(from)
  await copyFile(from, to)
  await utimes(to, atime, Math.floor(mtimeMs / 1000))
}

/** Where it is worth keeping. */
function findFile(folder: string, path: string, maxBytes: number): Stats | undefined {
  // A repository inside this one ends with a slash and keeps its own history.
  if (path.endsWith('/')) return undefined
  try {
    const place = join(folder, path)
    const found = lstatSync(place)
    if (found.isSymbolicLink()) return found
    if (!found.isFile() || found.size > maxBytes) return undefined
    // One of another user, as containers leave them, would keep git from taking any. But who wants all must hear of it.
    if (maxBytes < Infinity) accessSync(place, constants.R_OK)
    return found
  } catch {
    return undefined
  }
}
