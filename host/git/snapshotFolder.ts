import { randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import { copyFile, lstat, rm, stat, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { git, LITERAL } from './git.ts'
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
  return withPrivateIndex(folder, async (env) => {
    await git(folder, ['add', '--update', '--', '.'], { env, isPrivate: true })
    const list = async (...options: string[]) => {
      const args = ['ls-files', '--others', '--exclude-standard', '-z', ...options]
      return (await git(folder, args, { env })).split('\0').filter(Boolean)
    }
    const [newFiles, ignored] = await Promise.all([list(), list('--ignored', '--directory')])
    const kept = await Promise.all(
      newFiles.map(async (path) => {
        const found = await findFile(folder, path, maxNewFileBytes)
        return found !== undefined && !(await isOfLater(path, found.ctimeMs))
      }),
    )
    const input = newFiles.filter((_path, index) => kept[index]).join('\0')
    if (input !== '') await git(folder, [LITERAL, 'update-index', '--add', '-z', '--stdin'], { env, input })
    const tree = (await git(folder, ['write-tree'], { env })).trim()
    // A folder that merely holds nothing but ignored files is listed too, right before them.
    const matched = ignored.filter(
      (path, index) => !(path.endsWith('/') && ignored[index + 1]?.startsWith(path)),
    )
    return { tree, leftOut: [...matched, ...newFiles.filter((_path, index) => !kept[index])] }
  })
}

/** Runs git with a copy of the index, which knows already what most files hold. */
export async function withPrivateIndex<T>(
  folder: string,
  work: (env: { GIT_INDEX_FILE: string }) => Promise<T>,
): Promise<T> {
  const { gitDir } = await requireRepository(folder)
  const file = join(tmpdir(), `quorvane-index-${randomUUID()}`)
  // Before the first commit there may be none.
  await copyIndex(join(gitDir, 'index'), file).catch(() => undefined)
  try {
    return await work({ GIT_INDEX_FILE: file })
  } finally {
    await rm(file, { force: true })
  }
}

/** With its time: git takes a file for unchanged that was written before the index and has the same size. */
async function copyIndex(from: string, to: string): Promise<void> {
  const { atime, mtimeMs } = await stat(from)
  await copyFile(from, to)
  await utimes(to, atime, Math.floor(mtimeMs / 1000))
}

/** Where it is worth keeping. */
async function findFile(folder: string, path: string, maxBytes: number): Promise<Stats | undefined> {
  // A repository inside this one ends with a slash and keeps its own history.
  if (path.endsWith('/')) return undefined
  const found = await lstat(join(folder, path)).catch(() => undefined)
  return found?.isSymbolicLink() || (found?.isFile() && found.size <= maxBytes) ? found : undefined
}
