import { existsSync } from 'node:fs'
import {
  access,
  constants,
  mkdir,
  readdir,
  rename,
  rm,
  rmdir,
  stat,
  statfs,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { checkFolders } from '../files/silentFolders.ts'
import { HostError } from '../http/hostError.ts'
import { createKeyedQueue } from '../keyedQueue.ts'

/*
 * The folders of deleted worktrees. They contain everything that Git doesn't have, such as databases, notes and
 * nested repositories, so they are moved aside as a whole and only deleted later.
 */

export type KeptFolder = {
  /** Where the folder is now. */
  folder: string
  /** The day on which it is deleted, such as 2027-01-31. It is deleted earlier if the disk fills up. */
  until: string
}

const KEPT_DAYS = 30
const DAY_MS = 24 * 60 * 60_000
const MIN_FREE = 0.1

/**
 * The hidden folder beside worktrees to which they are moved. Moving them further away could mean copying them
 * to another disk.
 */
const HOLDER = '.quorvane-deleted'

/** Returns the last day on which something is kept that is deleted now. */
export const lastDay = () => dayOf(Date.now() + KEPT_DAYS * DAY_MS)
export const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10)

/**
 * Whether a worktree's folder will still exist after the worktree was deleted. Otherwise, the user must know
 * what is in it before they delete it.
 */
export const isFolderKept = async (root: string): Promise<boolean> =>
  (await isMovable(root)) && !(await isDiskLow(root))

/** Whether the folder can be renamed. That is impossible for the top folder of a disk. */
async function isMovable(root: string): Promise<boolean> {
  try {
    const parent = dirname(root)
    await access(parent, constants.W_OK)
    return (await stat(parent)).dev === (await stat(root)).dev
  } catch {
    return false
  }
}

async function isDiskLow(place: string): Promise<boolean> {
  const { bavail, blocks } = await statfs(place)
  return bavail < blocks * MIN_FREE
}

/** Moves a worktree's folder aside. Returns undefined if that is impossible in this place. */
export async function moveAside(root: string): Promise<KeptFolder | undefined> {
  if (!(await isMovable(root))) return undefined
  const holder = join(dirname(root), HOLDER)
  try {
    await mkdir(holder, { recursive: true })
    // Hide the folder from Git, because worktrees may lie inside another checkout.
    await writeFile(join(holder, '.gitignore'), '*\n')
  } catch {
    return undefined // The disk is full.
  }
  const until = lastDay()
  const name = `${until}-${basename(root)}`
  let folder = join(holder, name)
  for (let number = 2; existsSync(folder); number += 1) folder = join(holder, `${name}-${number}`)
  await rename(root, folder).catch(() => {
    throw new HostError(
      422,
      'folder_in_use',
      "The worktree's folder couldn't be moved aside, so nothing was deleted. Close the programs that use it, then try again.",
    )
  })
  return { folder, until }
}

const inOrder = createKeyedQueue()

/**
 * Deletes the kept folders whose time is over, and while a disk is almost full, also the oldest others on it.
 * Returns the places in which no folder is left. `places` are the folders into which worktrees were moved.
 *
 * Calls `onStuck` for a folder that can't be deleted, for example because a container has written files there as
 * another user. The others are still deleted.
 */
export const clearKeptFolders = (
  places: readonly string[],
  onStuck: (error: Error) => void,
): Promise<string[]> =>
  inOrder('', async () => {
    const found = await checkFolders(places)
    const reached = places.filter((place) => found.get(place) === 'there')
    const kept = (await Promise.all(reached.map(listKept))).flat()
    kept.sort((a, b) => (a.until === b.until ? a.movedAt - b.movedAt : a.until < b.until ? -1 : 1))
    const today = dayOf(Date.now())
    for (const { folder, until } of kept)
      if (until < today || (await isDiskLow(dirname(folder))))
        await rm(folder, { recursive: true, force: true }).catch(onStuck)
    const emptied: string[] = []
    for (const place of reached) {
      if ((await listKept(place)).length > 0) continue
      await rm(join(place, '.gitignore'), { force: true })
      // Fails if the user has put something else there.
      await rmdir(place).catch(() => undefined)
      emptied.push(place)
    }
    return emptied
  })

async function listKept(place: string): Promise<(KeptFolder & { movedAt: number })[]> {
  const names = (await readdir(place)).filter((name) => /^\d{4}-\d\d-\d\d-/.test(name))
  return Promise.all(
    names.map(async (name) => {
      const folder = join(place, name)
      return { folder, until: name.slice(0, 10), movedAt: (await stat(folder)).ctimeMs }
    }),
  )
}
