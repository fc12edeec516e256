import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useActiveIndex } from '../useActiveIndex.ts'
import { buildMentionResults, type MentionCandidates } from './buildMentionResults.ts'
import { useProjectFileSearch } from './useProjectFileSearch.ts'

/**
 * Returns the results for an "@" query and the active one, which Enter selects. Without a query, there are
 * none.
 */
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
