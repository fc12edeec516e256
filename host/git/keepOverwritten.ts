import { createHash } from 'node:crypto'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { git } from './git.ts'
import { requireRepository } from './repository.ts'
import { changesBetween } from './restoreFiles.ts'
import { withCopyKept } from './safetyCopies.ts'

/**
 * Runs a command that checks out files of another commit, and keeps a safety copy of files that Git replaces
 * without a warning. These are ignored files, such as `.env`, if the other commit contains them, and files
 * whose changes Git was told to ignore. The user is notified if any of them were replaced. `mayLose` has the
 * files that the user has agreed to lose, because no copy can be kept of them.
 */
export async function withOverwrittenKept<T>(
  folder: string,
  to: string,
  work: () => Promise<T>,
  mayLose?: readonly string[],
): Promise<T> {
  const { root } = await requireRepository(folder)
  // Ignore errors: if there is no commit yet, or `to` doesn't exist, Git reports that itself when the command
  // runs.
  const brought = await changesBetween(root, 'HEAD', to).catch(() => [])
  if (brought.length === 0) return work()
  const tracked = new Map<string, boolean>()
  for (const line of (await git(root, ['ls-files', '-v', '-z'])).split('\0'))
    // Git marks files whose changes it was told to ignore with a lowercase letter or an S.
    tracked.set(line.slice(2), /^[a-zS]/.test(line))
  const endangered = new Map<string, string>()
  for (const { path } of brought) {
    if (tracked.get(path) === false) continue
    const place = await findAt(root, path)
    if (place !== undefined && tracked.get(place) !== false) endangered.set(place, await markOf(root, place))
  }
  if (endangered.size === 0) return work()
  const isChanged = async ([path, before]: [string, string]) => (await markOf(root, path)) !== before
  const isNeeded = async () => (await Promise.all([...endangered].map(isChanged))).some(Boolean)
  return withCopyKept(root, [...endangered.keys()], work, { isNeeded, ...(mayLose && { mayLose }) })
}

/**
 * Returns the path itself if it exists, or a file that has the name of one of its parent folders, such as `a`
 * for `a/b`.
 */
async function findAt(root: string, path: string): Promise<string | undefined> {
  const found = await lstat(join(root, path)).catch(() => undefined)
  if (found) return path
  for (let parent = dirname(path); parent !== '.'; parent = dirname(parent)) {
    const around = await lstat(join(root, parent)).catch(() => undefined)
    if (around) return around.isDirectory() ? undefined : parent
  }
  return undefined
}

const MAX_READ_BYTES = 1024 * 1024

/**
 * Returns a value that changes when the contents of the file change. Large files aren't read, because that
 * would take too long. Their value also changes if an identical file replaces them.
 */
async function markOf(root: string, path: string): Promise<string> {
  const place = join(root, path)
  const found = await lstat(place).catch(() => undefined)
  // Compare the names of the files inside, because a folder that was deleted and created again may
  // get the same inode number.
  if (found?.isDirectory()) return (await readdir(place, { recursive: true })).sort().join('\0')
  if (!found?.isFile()) return found ? `${found.ino}` : ''
  if (found.size > MAX_READ_BYTES) return `${found.ino} ${found.mtimeMs}`
  return createHash('sha256')
    .update(await readFile(place))
    .digest('hex')
}
