import { lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join, posix } from 'node:path'
import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { HostError } from '../http/hostError.ts'
import { fileError } from './fileError.ts'
import { foldPath } from './hostPath.ts'
import { isInside, resolveProjectEntry, resolveProjectPath } from './projectPath.ts'

/* Creates, renames, moves and deletes entries of a project. None of these replaces an existing entry. */

export async function createEntry(
  location: ProjectLocation,
  path: string,
  type: 'file' | 'directory',
): Promise<void> {
  const place = await resolveProjectEntry(location, path)
  await orExplain(path, async () => {
    await mkdir(dirname(place), { recursive: true })
    await (type === 'file' ? writeFile(place, '', { flag: 'wx' }) : mkdir(place))
  })
}

export async function renameEntry(location: ProjectLocation, path: string, nextName: string): Promise<void> {
  if (/^\.{0,2}$|[/\\\0]/.test(nextName)) {
    throw new HostError(400, 'invalid_name', `"${nextName}" is not a valid name.`)
  }
  const place = await resolveProjectEntry(location, path)
  await move(place, join(dirname(place), nextName), { path, nextPath: nextName })
}

export async function moveEntry(
  location: ProjectLocation,
  path: string,
  nextParentPath: string,
): Promise<void> {
  const place = await resolveProjectEntry(location, path)
  const parent = await resolveProjectPath(location, nextParentPath)
  if (isInside(place, parent)) {
    throw new HostError(409, 'move_into_itself', `"${path}" can't be moved into itself.`)
  }
  await move(place, join(parent, basename(place)), {
    path,
    nextPath: posix.join(nextParentPath, basename(place)),
  })
}

export async function deleteEntry(location: ProjectLocation, path: string): Promise<void> {
  const place = await resolveProjectEntry(location, path)
  await orExplain(path, () => rm(place, { recursive: true }))
}

async function move(place: string, target: string, names: { path: string; nextPath: string }): Promise<void> {
  await orExplain(names.path, () => lstat(place))
  if (target === place) return
  // `rename` would silently replace an existing file. The target may only exist if it is the same entry,
  // spelled in another case. Comparing inode numbers isn't enough: on Windows they exceed JavaScript's
  // precision, so neighbouring files can appear equal.
  const present = await lstat(target).catch(() => undefined)
  const isSameName = foldPath(place) === foldPath(target)
  if (present && !(isSameName && present.ino === (await lstat(place)).ino)) {
    throw new HostError(409, 'EEXIST', `"${names.nextPath}" already exists.`)
  }
  await orExplain(names.path, () => rename(place, target))
}

async function orExplain(path: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work()
  } catch (error) {
    throw fileError(error, path)
  }
}
