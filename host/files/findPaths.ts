import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { FoundPath } from '../../renderer/contracts/records/projects/projectFile.ts'
import { listFiles } from './listFiles.ts'
import { isInside, resolveProjectPath } from './projectPath.ts'

/** What the paths in a conversation are: a file, a folder, or nothing. Those outside the project only if `mayLeave`. */
export async function findPaths(
  location: ProjectLocation,
  paths: readonly string[],
  { mayLeave, signal }: { mayLeave: (place: string) => boolean; signal: AbortSignal },
): Promise<(FoundPath | null)[]> {
  const folder = resolve(locationHostPath(location))
  // Agents tell where a folder really is, which may have been opened by a link.
  const root = await realpath(folder).catch(() => folder)
  let names: Promise<Map<string, string>> | undefined
  return Promise.all(
    paths.map(async (written) => {
      const place = resolve(folder, written.replace(/^~(?=[/\\])/, homedir()))
      const asWritten: [string, string][] = [
        [folder, place],
        [root, place],
        // Macs keep an accent apart from its letter, and models write both as one.
        [folder.normalize(), place.normalize()],
      ]
      const own = asWritten.find((pair) => isInside(...pair))
      const within = own && relative(...own)
      if (written.includes('\0') || (within === undefined && !mayLeave(place))) return null
      const type = await typeOf(within === undefined ? place : resolveProjectPath(location, within))
      if (type) return { path: within === undefined ? place : within.split(sep).join('/'), type }
      if (/[/\\]/.test(written) || isAbsolute(written)) return null
      // Agents name a file without its folder once it was mentioned.
      const path = (await (names ??= filesByName(folder, signal))).get(written.toLowerCase())
      return path !== undefined && (await typeOf(join(folder, path))) ? { path, type: 'file' } : null
    }),
  )
}

async function typeOf(place: string | Promise<string>): Promise<FoundPath['type'] | undefined> {
  try {
    return (await stat(await place)).isDirectory() ? 'directory' : 'file'
  } catch {
    return undefined // Missing, or behind a link that leads out of the project.
  }
}

const NAMES_LAST_MS = 5000
let lastNames: { folder: string; names: Promise<Map<string, string>> } | undefined

/** The first file of each name, and those near the top come first. */
function filesByName(folder: string, signal: AbortSignal): Promise<Map<string, string>> {
  if (lastNames?.folder === folder) return lastNames.names
  const names = listFiles(folder, { useIgnoreFiles: true, isExcluded: () => false, signal }).then((files) => {
    signal.throwIfAborted() // The list may be incomplete.
    const depth = (path: string) => path.split('/').length
    const sorted = files.toSorted((a, b) => depth(b) - depth(a))
    return new Map(sorted.map((path) => [basename(path).toLowerCase(), path]))
  })
  const own = (lastNames = { folder, names })
  const forget = () => lastNames === own && (lastNames = undefined)
  names.catch(forget)
  setTimeout(forget, NAMES_LAST_MS).unref()
  return names
}
