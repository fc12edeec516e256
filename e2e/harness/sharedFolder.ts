import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

export type FolderRecipe = {
  /** The folder that contains all versions of the shared folder. */
  shelf: string
  /** Returns a hash of everything that the folder is made from. Must not contain a hyphen. */
  version: () => string
  make: (folder: string) => Promise<void>
}

/**
 * Returns a folder that is slow to make, and that several processes share. It never changes once it is made,
 * and isn't removed while a process that uses it is alive. Only one folder is made at a time, and all callers
 * that waited meanwhile share the next one.
 */
export async function sharedFolder({ shelf, version, make }: FolderRecipe): Promise<string> {
  mkdirSync(shelf, { recursive: true })
  const askedAt = Date.now()
  const wanted = version()
  for (;;) {
    const unlock = tryLock(join(shelf, 'lock'))
    try {
      const [newest] = finished(shelf)
      const [begunAt, madeFrom] = newest?.split('-') ?? []
      // Accept a folder that another process began to make after this call, even if its version differs: its
      // sources are at least as new as the caller's.
      if (newest && (madeFrom === wanted || Number(begunAt) > askedAt)) return markAsUsed(shelf, newest)
      if (unlock) {
        prune(shelf)
        const name = `${Date.now()}-${version()}`
        await make(join(shelf, name, 'content'))
        writeFileSync(join(shelf, name, 'finished'), '')
        return markAsUsed(shelf, name)
      }
    } finally {
      unlock?.()
    }
    await wait(100)
  }
}

/** Returns the newest version of a shared folder, even if its sources have changed since it was made. */
export function newestSharedFolder(shelf: string): string | undefined {
  const [newest] = finished(shelf)
  return newest && markAsUsed(shelf, newest)
}

const entries = (folder: string) => {
  try {
    return readdirSync(folder)
  } catch {
    return [] // Not there yet, or just removed by another process.
  }
}

/** Returns the names of the finished folders, newest first. */
function finished(shelf: string): string[] {
  return entries(shelf)
    .filter((name) => existsSync(join(shelf, name, 'finished')))
    .sort()
    .reverse()
}

function markAsUsed(shelf: string, name: string): string {
  writeFileSync(join(shelf, name, `${process.pid}`), '')
  return join(shelf, name, 'content')
}

/** Removes unused folders, except for the newest two, which another process may be about to use. */
function prune(shelf: string): void {
  const spared = finished(shelf).slice(0, 2)
  for (const name of entries(shelf)) {
    if (!/^\d/.test(name) || spared.includes(name) || entries(join(shelf, name)).some(isAlive)) continue
    rmSync(join(shelf, name), { recursive: true, force: true })
  }
}

/**
 * Takes the lock, and returns a function that releases it. The lock is a folder that contains a file named
 * after its owner. Renaming a folder can replace an empty folder but not a full one. So when several
 * processes remove the lock of a killed process at once, only one of them gets it.
 */
function tryLock(lock: string): (() => void) | undefined {
  for (const owner of entries(lock)) if (!isAlive(owner)) rmSync(join(lock, owner), { force: true })
  const owner = `${process.pid}.${randomUUID()}`
  const claim = `${lock}.${owner}`
  mkdirSync(claim)
  writeFileSync(join(claim, owner), '')
  try {
    renameSync(claim, lock)
    return () => rmSync(join(lock, owner))
  } catch (error) {
    rmSync(claim, { recursive: true })
    if (['ENOTEMPTY', 'EEXIST'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}

function isAlive(name: string): boolean {
  const pid = Number.parseInt(name)
  try {
    return pid > 0 && process.kill(pid, 0)
  } catch {
    return false
  }
}
