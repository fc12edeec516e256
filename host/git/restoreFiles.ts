import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { git, LITERAL } from './git.ts'
import { snapshotFolder, withPrivateIndex, type Snapshot } from './snapshotFolder.ts'

/** Gives the folder's files the state of a snapshot. Ignored files, the index and branches stay as they are. */
export async function restoreFiles(folder: string, { tree, leftOut }: Snapshot): Promise<void> {
  const { tree: present } = await snapshotFolder(folder)
  const older = new Set(leftOut)
  const args = ['diff-tree', '-r', '-z', '--name-status', '--no-renames', '--relative', present, tree]
  const fields = (await git(folder, args)).split('\0')
  const wanted: string[] = []
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const path = fields[index + 1]!
    if (fields[index] !== 'D') wanted.push(path)
    // What the snapshot left out may no longer be ignored or large. It is not new for that, and nothing keeps it.
    else if (!isAmong(older, path)) await removeFile(folder, path)
  }
  if (wanted.length === 0) return
  await withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', tree], { env })
    await git(folder, [LITERAL, 'checkout-index', '--force', '-z', '--stdin'], {
      env,
      input: wanted.join('\0'),
    })
  })
}

function isAmong(paths: ReadonlySet<string>, path: string): boolean {
  for (let parent = dirname(path); parent !== '.'; parent = dirname(parent)) {
    if (paths.has(`${parent}/`)) return true
  }
  return paths.has(path) || paths.has('./')
}

/**
 * What would have to go for a file at that path: something else in the place of one of its folders, or a folder with
 * files in its own place.
 */
export async function findInTheWay(folder: string, path: string): Promise<string | undefined> {
  for (let parent = dirname(path); parent !== '.'; parent = dirname(parent)) {
    const found = await lstat(join(folder, parent)).catch(() => undefined)
    if (found) return found.isDirectory() ? filledFolder(folder, path) : parent
  }
  return filledFolder(folder, path)
}

async function filledFolder(folder: string, path: string): Promise<string | undefined> {
  const found = await lstat(join(folder, path)).catch(() => undefined)
  if (!found?.isDirectory()) return undefined
  const entries = await readdir(join(folder, path), { recursive: true, withFileTypes: true })
  return entries.some((entry) => !entry.isDirectory()) ? path : undefined
}

/** Git knows no empty folders, so they go with their last file. */
export async function removeFile(folder: string, path: string): Promise<void> {
  await rm(join(folder, path), { force: true })
  for (let parent = dirname(path); parent !== '.'; parent = dirname(parent)) {
    const rest = await readdir(join(folder, parent)).catch(() => undefined)
    if (rest === undefined || rest.length > 0) return
    await rmdir(join(folder, parent))
  }
}
