import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * Changes files on the user's behalf, and tells what they held before and after. Agents may be at work on the same files, and a
 * revert of their work must leave the user's alone.
 */
export async function asUser<T>(
  { catalog, signals }: HostContext,
  location: ProjectLocation,
  paths: readonly string[],
  change: () => Promise<T>,
): Promise<T> {
  if (!catalog.threads().some(isThreadAtWork)) return change()
  const places = paths.map((path) => join(locationHostPath(location), path))
  // A folder has no contents of its own.
  const read = () => Promise.all(places.map((place) => readFile(place).catch(() => undefined)))
  const before = await read()
  const done = await change()
  const after = await read()
  for (const [index, place] of places.entries())
    signals.fileEdited({ place, before: before[index], after: after[index] })
  return done
}
