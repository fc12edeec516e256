import { createHash } from 'node:crypto'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { git } from './git.ts'
import { requireRepository } from './repository.ts'
import { changesBetween } from './restoreFiles.ts'
import { withCopyKept } from './safetyCopies.ts'

/**
 * Runs what brings the files of another commit to the folder. Git then replaces ignored files, such as `.env`, that the commit
 * tracks, and files whose changes it was told to overlook. Copies of these are kept, and the user is told when it came to that.
 */
export async function withOverwrittenKept<T>(folder: string, to: string, work: () => Promise<T>): Promise<T> {
  const { root } = await requireRepository(folder)
  // Before the first commit, or where there is no such commit, git says so itself.
  const brought = await changesBetween(root, 'HEAD', to).catch(() => [])
  if (brought.length === 0) return work()
  const tracked = new Map<string, boolean>()
  for (const line of (await git(root, ['ls-files', '-v', '-z'])).split('\0'))
    // Git marks what it was told to overlook by small letters, or an S.
    tracked.set(line.slice(2), /^[a-zS]/.test(line))
  const endangered = new Map<string, string>()
  for (const { path } of brought) {
    if (tracked.get(path) === false) continue
    const place = await findAt(root, path)
    if (place !== undefined && tracked.get(place) !== false) endangered.set(place, await markOf(root, place))
  }
  if (endangered.size === 0) return work()
  const isChanged = async ([path, before]: [string, string]) => (await markOf(root, path)) !== before
  return withCopyKept(root, [...endangered.keys()], work, async () =>
    (await Promise.all([...endangered].map(isChanged))).some(Boolean),
  )
}

/** What is at this path, or in the place of a folder on the way to it. */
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

/** Tells whether a file was replaced. By its contents, unless it is large: often both sides have the same. */
async function markOf(root: string, path: string): Promise<string> {
  const place = join(root, path)
  const found = await lstat(place).catch(() => undefined)
  // A folder that was cleared and made anew may have the same number.
  if (found?.isDirectory()) return (await readdir(place, { recursive: true })).sort().join('\0')
  if (!found?.isFile()) return found ? `${found.ino}` : ''
  if (found.size > MAX_READ_BYTES) return `${found.ino} ${found.mtimeMs}`
  return createHash('sha256')
    .update(await readFile(place))
    .digest('hex')
}
