import { lstat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { ProjectTreeEntry } from '../../renderer/contracts/records/projects/projectFile.ts'
import { buildSearchConfig, type SearchConfig } from '../../renderer/contracts/settings/searchConfig.ts'
import { globPattern } from './globPattern.ts'
import { listFiles } from './listFiles.ts'
import { rankPaths, type Candidate } from './rankPaths.ts'

type Search = {
  query: string
  limit: number
  searchConfig?: SearchConfig | undefined
  entryType?: 'file' | 'directory' | undefined
}

/** Finds files and folders of a project by parts of their paths. */
export async function searchFiles(
  location: ProjectLocation,
  search: Search,
  signal: AbortSignal,
): Promise<ProjectTreeEntry[]> {
  const { useIgnoreFiles, excludePatterns } =
    search.searchConfig ?? buildSearchConfig({ globalUseIgnoreFiles: true })
  const folder = locationHostPath(location)
  const files = await listFiles(folder, { useIgnoreFiles, isExcluded: globPattern(excludePatterns), signal })
  const candidates: Candidate[] = []
  if (search.entryType !== 'directory') for (const path of files) candidates.push({ path, type: 'file' })
  if (search.entryType !== 'file')
    for (const path of foldersOf(files)) candidates.push({ path, type: 'directory' })

  // Git still lists files that were deleted a moment ago.
  const best = rankPaths(candidates, search.query, search.limit + SPARE)
  const present = await Promise.all(
    best.map(({ path }) => lstat(join(folder, path)).then(Boolean, () => false)),
  )
  return best
    .filter((_candidate, index) => present[index])
    .slice(0, search.limit)
    .map(({ path, type }) => ({ name: basename(path), path, type }))
}

const SPARE = 20

function foldersOf(files: readonly string[]): Set<string> {
  const folders = new Set<string>()
  for (const file of files) {
    for (let end = file.lastIndexOf('/'); end > 0; end = file.lastIndexOf('/', end - 1)) {
      const folder = file.slice(0, end)
      if (folders.has(folder)) break
      folders.add(folder)
    }
  }
  return folders
}
