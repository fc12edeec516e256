import { lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join, posix } from 'node:path'
import type { ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { HostError } from '../http/hostError.ts'
import { fileError } from './fileError.ts'
import { foldPath } from './hostPath.ts'
import { isInside, resolveProjectEntry, resolveProjectPath } from './projectPath.ts'

/* Changes to a project's tree. None of them replaces what is there already. */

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
    throw new HostError(400, 'invalid_name', `"${nextName}" cannot be a name.`)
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
  // The system would replace a file there without a word. Only a change of case finds the entry itself. Their numbers alone
  // don't tell: Windows has longer ones than fit here, so that those of neighbours look the same.
  const present = await lstat(target).catch(() => undefined)
  const isSameName = foldPath(place) === foldPath(target)
  if (present && !(isSameName && present.ino === (await lstat(place)).ino)) {
    throw new HostError(409, 'EEXIST', `"${names.nextPath}" exists already.`)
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
