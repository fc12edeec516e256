import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isThreadAtWork } from '../../renderer/contracts/records/threads/thread.ts'
import { findRepository } from '../git/repository.ts'
import { storeFiles } from '../git/storeFiles.ts'
import type { HostContext } from '../hostContext.ts'
import { readForeignFile } from './readForeignFile.ts'

/*
 * Reports what the user does to files while agents work, so that reverting an agent's work on the same files
 * keeps the user's changes.
 */

/** Runs work that writes a file for the user. */
export async function reportUserChange<T>(
  { catalog, signals }: HostContext,
  location: ProjectLocation,
  path: string,
  change: () => Promise<T>,
): Promise<T> {
  if (!catalog.threads().some(isThreadAtWork)) return change()
  const place = join(locationHostPath(location), path)
  const read = () =>
    readForeignFile(place).catch(async () =>
      // A missing file has no contents. Report nothing if a file exists, but can't be read.
      (await lstat(place).catch(() => undefined)) ? 'unreadable' : undefined,
    )
  const before = await read()
  const done = await change()
  const after = await read()
  if (before !== 'unreadable' && after !== 'unreadable') signals.filesEdited([{ place, before, after }])
  return done
}

/** Runs work that moves a file or folder for the user, or deletes it if there is no `target`. */
export async function reportUserMove<T>(
  { catalog, signals }: HostContext,
  location: ProjectLocation,
  path: string,
  target: string | undefined,
  move: () => Promise<T>,
): Promise<T> {
  const folder = locationHostPath(location)
  // Agents' changes can only be reverted in repositories.
  const isReported = catalog.threads().some(isThreadAtWork) && (await findRepository(folder))
  const files = isReported ? await storeFiles(folder, path).catch(() => undefined) : undefined
  const done = await move()
  const edits = Array.from(files ?? [], ([name, stored]) => {
    const gone = { place: join(folder, name), before: { stored }, after: undefined }
    if (target === undefined) return [gone]
    const place = join(folder, target + name.slice(path.length))
    return [gone, { place, before: undefined, after: { stored } }]
  })
  if (edits.length > 0) signals.filesEdited(edits.flat())
  return done
}
