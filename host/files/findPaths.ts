import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { FoundPath } from '../../renderer/contracts/records/projects/projectFile.ts'
import { listFiles } from './listFiles.ts'
import { isInside, resolveProjectPath } from './projectPath.ts'
import { recentList } from './recentLists.ts'

/**
 * Checks which paths in a conversation exist, as a file or a folder. Paths outside the project are only
 * checked if `mayLeave` allows them.
 */
export async function findPaths(
  location: ProjectLocation,
  paths: readonly string[],
  { mayLeave }: { mayLeave: (place: string) => boolean },
): Promise<(FoundPath | null)[]> {
  const folder = resolve(locationHostPath(location))
  // The project may have been opened through a link, while agents print the real path.
  const root = await realpath(folder).catch(() => folder)
  let names: Promise<Map<string, string>> | undefined
  return Promise.all(
    paths.map(async (written) => {
      const place = resolve(folder, written.replace(/^~(?=[/\\])/, homedir()))
      const asWritten: [string, string][] = [
        [folder, place],
        [root, place],
        // macOS may store accented letters in decomposed form, while models write them composed. So compare
        // normalised paths, too.
        [folder.normalize(), place.normalize()],
      ]
      const own = asWritten.find((pair) => isInside(...pair))
      const within = own && relative(...own)
      if (written.includes('\0') || (within === undefined && !mayLeave(place))) return null
      const type = await typeOf(within === undefined ? place : resolveProjectPath(location, within))
      if (type) return { path: within === undefined ? place : within.split(sep).join('/'), type }
      if (/[/\\]/.test(written) || isAbsolute(written)) return null
      // Agents often write only a file's name after they have mentioned its path once, so look for the name
      // in the whole project.
      const path = (await (names ??= recentList(folder, 'names', () => filesByName(folder)))).get(
        written.toLowerCase(),
      )
      return path !== undefined && (await typeOf(join(folder, path))) ? { path, type: 'file' } : null
    }),
  )
}

async function typeOf(place: string | Promise<string>): Promise<FoundPath['type'] | undefined> {
  try {
    return (await stat(await place)).isDirectory() ? 'directory' : 'file'
  } catch {
    return undefined // Missing, or reached through a link that leads out of the project.
  }
}

/** Maps each lower-case file name to the matching path that is nearest to the project's root. */
async function filesByName(folder: string): Promise<Map<string, string>> {
  const files = await listFiles(folder, { useIgnoreFiles: true, isExcluded: () => false })
  const nearest = new Map<string, string>()
  const depths = new Map<string, number>()
  for (const path of files) {
    const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
    const depth = path.split('/').length
    if (depth > (depths.get(name) ?? Infinity)) continue
    nearest.set(name, path)
    depths.set(name, depth)
  }
  return nearest
}
