import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { listFiles } from '../files/listFiles.ts'
import { mediaType } from '../files/mediaTypes.ts'

/** The usual folders and file names of a project's icon. Both lists start with the most likely one. */
const ICON_FOLDERS = [
  '',
  'public/',
  'static/',
  'assets/',
  'app/',
  'src/app/',
  'src/assets/',
  'resources/',
  'build/',
]
const ICON_NAMES = ['favicon', 'icon', 'logo'].flatMap((name) =>
  ['svg', 'png', 'ico'].map((extension) => `${name}.${extension}`),
)
const MAX_LISTED = 200

/**
 * Returns the path of the project's icon within the project. Only looks in a few folders, because this runs
 * for every project in the sidebar.
 */
export async function detectProjectIcon(folder: string): Promise<string | null> {
  for (const place of ICON_FOLDERS) {
    const entries = await readdir(join(folder, place), { withFileTypes: true }).catch(() => [])
    const name = ICON_NAMES.find((wanted) => entries.some((entry) => entry.name === wanted && entry.isFile()))
    if (name) return place + name
  }
  return null
}

/** Returns the images from which the user can choose an icon, those nearest to the project's root first. */
export async function listProjectIconFiles(folder: string, signal: AbortSignal): Promise<string[]> {
  const isExcluded = (path: string) => /(?:^|\/)node_modules(?:\/|$)/.test(path)
  const files = await listFiles(folder, { useIgnoreFiles: true, isExcluded, signal })
  const depthOf = (path: string) => path.split('/').length
  return files
    .filter((path) => mediaType(path)?.startsWith('image/'))
    .sort((a, b) => depthOf(a) - depthOf(b) || a.localeCompare(b))
    .slice(0, MAX_LISTED)
}
