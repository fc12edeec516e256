import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * Runs a change to files that the user asked for, and reports the files' contents before and after it, so
 * that reverting an agent's work on the same files keeps the user's changes.
 */
export async function reportUserChange<T>(
  { catalog, signals }: HostContext,
  location: ProjectLocation,
  paths: readonly string[],
  change: () => Promise<T>,
): Promise<T> {
  if (!catalog.threads().some(isThreadAtWork)) return change()
  const places = paths.map((path) => join(locationHostPath(location), path))
  // Reading a folder as a file fails, so folders count as having no contents.
  const read = () => Promise.all(places.map((place) => readFile(place).catch(() => undefined)))
  const before = await read()
  const done = await change()
  const after = await read()
  for (const [index, place] of places.entries())
    signals.fileEdited({ place, before: before[index], after: after[index] })
  return done
}
