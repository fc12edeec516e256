import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useActiveIndex } from '../useActiveIndex.ts'
import { buildMentionResults, type MentionCandidates } from './buildMentionResults.ts'
import { useProjectFileSearch } from './useProjectFileSearch.ts'

/** The rows for an "@" query, and which of them Enter would choose. None without a query. */
export function useMentionResults(
  query: string | undefined,
  sources: MentionCandidates & { projectLocation?: ProjectLocation; projectId?: string },
) {
  const { entries, isPending, error } = useProjectFileSearch(
    sources.projectLocation,
    query ?? '',
    query !== undefined,
    sources.projectId,
  )
  const results = query === undefined ? [] : buildMentionResults(entries, query, sources)
  const keys = results.map(({ type, path }) => `${type}:${path}`)
  return { results, isPending, error, ...useActiveIndex(query, keys) }
}
