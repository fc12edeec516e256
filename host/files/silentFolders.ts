import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { HostError } from '../http/hostError.ts'

/** How long to wait for a disk to respond. Sleeping disks need some seconds to wake up. */
const PATIENCE_MS = 15_000

type Found = 'there' | 'missing' | 'silent'
const questions = new Map<string, Promise<Found>>()

/**
 * Checks whether a folder exists, with a timeout. Unreachable network disks never respond, and a synchronous
 * read or a program started there would freeze the whole host: call this first.
 */
export function checkFolder(folder: string): Promise<Found> {
  // A pending check blocks one of Node's few file system threads until the disk is back, so start only one
  // per folder.
  const open = questions.get(folder)
  if (open) return open
  const question = new Promise<Found>((resolve) => {
    const limit = setTimeout(resolve, PATIENCE_MS, 'silent').unref()
    const finish = (found: Found) => () => {
      clearTimeout(limit)
      questions.delete(folder)
      resolve(found)
    }
    stat(folder).then(finish('there'), finish('missing'))
  })
  questions.set(folder, question)
  return question
}

/**
 * Checks many folders. Hundreds of worktrees may be on one unreachable disk, where each check blocks a file
 * system thread. So this first checks one folder in each parent. If that doesn't respond, the others get the
 * same result without a check.
 */
export async function checkFolders(folders: Iterable<string>): Promise<Map<string, Found>> {
  const found = new Map<string, Found>()
  const neighbours = new Map<string, string[]>()
  for (const folder of new Set(folders)) {
    const parent = dirname(folder)
    neighbours.set(parent, [...(neighbours.get(parent) ?? []), folder])
  }
  await Promise.all(
    [...neighbours.values()].map(async ([first = '', ...others]) => {
      const answer = await checkFolder(first)
      found.set(first, answer)
      const ask = async (folder: string) =>
        found.set(folder, answer === 'silent' ? answer : await checkFolder(folder))
      await Promise.all(others.map(ask))
    }),
  )
  return found
}

export async function requireReachableFolder(folder: string): Promise<'there' | 'missing'> {
  const found = await checkFolder(folder)
  if (found !== 'silent') return found
  throw new HostError(422, 'folder_silent', `${folder} can't be accessed. Its disk may be unavailable.`)
}
