import { lstat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { ProjectTreeEntry } from '../../renderer/contracts/records/projects/projectFile.ts'
import { buildSearchConfig, type SearchConfig } from '../../renderer/contracts/settings/searchConfig.ts'
import { globPattern } from './globPattern.ts'
import { listFiles } from './listFiles.ts'
import { rankPaths, toCandidate, type Candidate } from './rankPaths.ts'
import { newList, recentList } from './recentLists.ts'

type Search = {
  query: string
  limit: number
  searchConfig?: SearchConfig | undefined
  entryType?: 'file' | 'directory' | undefined
}

/** Searches a project's files and folders by parts of their paths. */
export async function searchFiles(
  location: ProjectLocation,
  search: Search,
  signal: AbortSignal,
): Promise<ProjectTreeEntry[]> {
  const folder = locationHostPath(location)
  const all = await candidatesFor(folder, search)
  signal.throwIfAborted() // The user has typed more meanwhile.
  const candidates = search.entryType ? all.filter(({ type }) => type === search.entryType) : all

  // Git still lists recently deleted files, so fetch some spare results and check that they exist.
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

/**
 * Returns the paths to search. A search opens with an empty query, for which the files are listed again.
 * Later keystrokes use the cached list.
 */
function candidatesFor(folder: string, search: Search): Promise<Candidate[]> {
  const config = search.searchConfig ?? buildSearchConfig({ globalUseIgnoreFiles: true })
  const list = search.query ? recentList : newList
  return list(folder, JSON.stringify(config), () => listCandidates(folder, config))
}

async function listCandidates(
  folder: string,
  { useIgnoreFiles, excludePatterns }: SearchConfig,
): Promise<Candidate[]> {
  const files = await listFiles(folder, { useIgnoreFiles, isExcluded: globPattern(excludePatterns) })
  return [
    ...files.map((path) => toCandidate(path, 'file')),
    ...[...foldersOf(files)].map((path) => toCandidate(path, 'directory')),
  ]
}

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
