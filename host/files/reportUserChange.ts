import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { threadsAtWork } from '../catalog/threadsAtWork.ts'
import { findRepository } from '../git/repository.ts'
import { storeFiles } from '../git/storeFiles.ts'
import type { HostContext } from '../hostContext.ts'
import type { EditedFile } from '../hostSignals.ts'
import { isInside } from './projectPath.ts'
import { readForeignFile } from './readForeignFile.ts'

/*
 * Reports what the user does to files while agents work, so that reverting an agent's work on the same files
 * keeps the user's changes.
 */

/** Runs work that writes a file for the user. */
export async function reportUserChange<T>(
  host: HostContext,
  location: ProjectLocation,
  path: string,
  change: () => Promise<T>,
): Promise<T> {
  const place = join(locationHostPath(location), path)
  if (!concernsAgents(host, place)) return change()
  const read = () =>
    readForeignFile(place).catch(async () =>
      // A missing file has no contents. Report nothing if a file exists, but can't be read.
      (await lstat(place).catch(() => undefined)) ? 'unreadable' : undefined,
    )
  const before = await read()
  const done = await change()
  const after = await read()
  if (before !== 'unreadable' && after !== 'unreadable') host.signals.filesEdited([{ place, before, after }])
  return done
}

/** Runs work that moves a file or folder for the user, or deletes it if there is no `target`. */
export async function reportUserMove<T>(
  host: HostContext,
  location: ProjectLocation,
  path: string,
  target: string | undefined,
  move: () => Promise<T>,
): Promise<T> {
  const folder = locationHostPath(location)
  // Agents' changes can only be reverted in repositories.
  const isReported =
    [path, target ?? path].some((each) => concernsAgents(host, join(folder, each))) &&
    (await findRepository(folder))
  const list = async (name: string) =>
    (isReported && (await storeFiles(folder, name).catch(() => undefined))) || new Map<string, string>()
  const files = await list(path)
  const done = await move()
  const edits: EditedFile[] = Array.from(files, ([name, stored]) => {
    const gone = { place: join(folder, name), before: { stored }, after: undefined }
    if (target === undefined) return [gone]
    const place = join(folder, target + name.slice(path.length))
    return [gone, { place, before: undefined, after: { stored } }]
  }).flat()
  // Git may have ignored other files under their old names. Report these, too, because a revert would otherwise
  // delete them as the agent's new files.
  const listed = new Set(edits.map(({ place }) => place))
  for (const [name, stored] of target === undefined ? [] : await list(target)) {
    const place = join(folder, name)
    if (!listed.has(place)) edits.push({ place, before: undefined, after: { stored } })
  }
  if (edits.length > 0) host.signals.filesEdited(edits)
  return done
}

/** Whether an agent is working in a folder that contains this file or folder, or is inside of it. */
const concernsAgents = (host: HostContext, place: string) =>
  threadsAtWork(host).some(({ folder }) => isInside(folder, place) || isInside(place, folder))
