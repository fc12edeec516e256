import { realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { HostError, notFound } from '../http/hostError.ts'

/**
 * Resolves a path within a project, following links, and throws if it leads outside. The
 * file itself needn't exist yet.
 */
export async function resolveProjectPath(location: ProjectLocation, path: string): Promise<string> {
  const { root, place } = await locate(location, path)
  const real = await realpath(place).catch(() => undefined)
  return requireInside(root, real ?? (await resolveMissing(place)))
}

/** Like `resolveProjectPath`, but doesn't follow the entry itself, which may be a link. */
export async function resolveProjectEntry(location: ProjectLocation, path: string): Promise<string> {
  const { root, place } = await locate(location, path)
  if (place === root)
    throw new HostError(400, 'invalid_path', "The project's own folder can't be changed this way.")
  return requireInside(root, join(await resolveMissing(dirname(place)), basename(place)))
}

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way))
}

async function locate(location: ProjectLocation, path: string) {
  const folder = locationHostPath(location)
  const root = await realpath(folder).catch(() => undefined)
  if (root === undefined) throw notFound(`The folder ${folder} doesn't exist.`)
  const place = resolve(root, path)
  if (path.includes('\0') || isAbsolute(path)) throw outside()
  return { root, place: requireInside(root, place) }
}

/** Resolves links in the part of the path that exists. */
export async function resolveMissing(place: string): Promise<string> {
  const found = await realpath(place).catch(() => undefined)
  if (found !== undefined || dirname(place) === place) return found ?? place
  return join(await resolveMissing(dirname(place)), basename(place))
}

export function requireInside(root: string, place: string): string {
  if (isInside(root, place)) return place
  throw outside()
}

const outside = () => new HostError(403, 'outside_project', 'This path is outside the project.')
