import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { HostError } from '../http/hostError.ts'

/** A disk that sleeps takes some seconds to wake. */
const PATIENCE_MS = 15_000

type Found = 'there' | 'missing' | 'silent'
const questions = new Map<string, Promise<Found>>()

/**
 * Asks a folder that may lie on a network disk, which answers nothing at all once it is out of reach. Whoever looks there
 * synchronously, or starts a program there, then stands still with the whole host: ask here first.
 */
export function lookAt(folder: string): Promise<Found> {
  // One at a time for each folder: an open question holds one of the few threads for files until the disk is back.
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
 * Hundreds of worktrees may lie on one disk, and all questions to it at once would take every thread. So one of them speaks for
 * those beside it.
 */
export async function lookAtAll(folders: Iterable<string>): Promise<Map<string, Found>> {
  const found = new Map<string, Found>()
  const neighbours = new Map<string, string[]>()
  for (const folder of new Set(folders)) {
    const parent = dirname(folder)
    neighbours.set(parent, [...(neighbours.get(parent) ?? []), folder])
  }
  await Promise.all(
    [...neighbours.values()].map(async ([first = '', ...others]) => {
      const answer = await lookAt(first)
      found.set(first, answer)
      const ask = async (folder: string) =>
        found.set(folder, answer === 'silent' ? answer : await lookAt(folder))
      await Promise.all(others.map(ask))
    }),
  )
  return found
}

export async function requireAnswer(folder: string): Promise<'there' | 'missing'> {
  const found = await lookAt(folder)
  if (found !== 'silent') return found
  throw new HostError(
    422,
    'folder_silent',
    `${folder} doesn't answer. The disk on which it lies may be out of reach.`,
  )
}
