/**
 * Maps glob patterns to whether searches exclude the matching files. In a project's map, false overrides a
 * pattern that the user's general settings exclude.
 */
export type SearchExcludeMap = Record<string, boolean>

export const DEFAULT_SEARCH_EXCLUDE: SearchExcludeMap = {
  '**/node_modules': true,
  '**/dist': true,
  '**/build': true,
  '**/.next': true,
  '**/.turbo': true,
  '**/.venv': true,
  '**/__pycache__': true,
  '**/coverage': true,
  '**/.DS_Store': true,
}

/** Always excluded from searches, whatever the user has set. */
export const LOCKED_SEARCH_EXCLUDES: readonly string[] = ['**/.git']

export interface SearchConfig {
  useIgnoreFiles: boolean
  excludePatterns: string[]
}

export function buildSearchConfig(options: {
  globalUseIgnoreFiles: boolean
  projectUseIgnoreFiles?: boolean | undefined
  globalExclude?: SearchExcludeMap | undefined
  projectExclude?: SearchExcludeMap | undefined
}): SearchConfig {
  return {
    useIgnoreFiles: options.projectUseIgnoreFiles ?? options.globalUseIgnoreFiles,
    excludePatterns: excludePatternsFrom({ global: options.globalExclude, project: options.projectExclude }),
  }
}

export function excludePatternsFrom({
  defaults = DEFAULT_SEARCH_EXCLUDE,
  global,
  project,
}: {
  defaults?: SearchExcludeMap | undefined
  global?: SearchExcludeMap | undefined
  project?: SearchExcludeMap | undefined
}): string[] {
  const merged = { ...defaults, ...global, ...project }
  const excluded = Object.keys(merged).filter((glob) => merged[glob])
  return [...new Set([...LOCKED_SEARCH_EXCLUDES, ...excluded])]
}
