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
  const folder = locationHostPath(location)
  const all = await candidatesFor(folder, search, signal)
  const candidates = search.entryType ? all.filter(({ type }) => type === search.entryType) : all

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

/** About as long as it takes to type a name. */
const LISTING_LASTS_MS = 5000

let opening: { key: string; candidates: Promise<Candidate[]> } | undefined

/** A search opens with an empty query. The keys that follow narrow down what was listed then, without asking git again. */
async function candidatesFor(folder: string, search: Search, signal: AbortSignal): Promise<Candidate[]> {
  const config = search.searchConfig ?? buildSearchConfig({ globalUseIgnoreFiles: true })
  const key = JSON.stringify([folder, config])
  if (search.query && opening?.key === key) {
    const candidates = await opening.candidates.catch(() => undefined) // It is listed again below.
    if (candidates) return candidates
  }
  const candidates = listCandidates(folder, config, signal)
  if (!search.query) {
    const own = (opening = { key, candidates })
    setTimeout(() => opening === own && (opening = undefined), LISTING_LASTS_MS).unref()
  }
  return candidates
}

async function listCandidates(
  folder: string,
  { useIgnoreFiles, excludePatterns }: SearchConfig,
  signal: AbortSignal,
): Promise<Candidate[]> {
  const files = await listFiles(folder, { useIgnoreFiles, isExcluded: globPattern(excludePatterns), signal })
  signal.throwIfAborted() // The list may be incomplete.
  return [
    ...files.map((path) => ({ path, type: 'file' as const })),
    ...[...foldersOf(files)].map((path) => ({ path, type: 'directory' as const })),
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
