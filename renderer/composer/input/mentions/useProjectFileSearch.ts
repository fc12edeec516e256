/*
 * Runs the file search of "@" on the host and reduces its state to entries, a pending flag and an
 * error. The request contains the query and the search settings, and there is none without a
 * project or while inactive.
 */
import { useSearchConfig } from '../../../files/useSearchConfig.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'
import type { FileMention } from './buildMentionResults.ts'

/**
 * Applies only to a typed query. An empty one is sent without delay, so that the list opens
 * quickly.
 */
const TYPING_PAUSE_MS = 150
const LIMIT = 20
const NONE: readonly FileMention[] = []

/**
 * Searches files in the project. Keeps the previous results during a search, so that the list doesn't flicker
 * while the user types.
 */
export function useProjectFileSearch(
  projectLocation: ProjectLocation | undefined,
  query: string,
  isActive: boolean,
  projectId?: string,
): { entries: readonly FileMention[]; isPending: boolean; error: unknown } {
  const searchConfig = useSearchConfig(projectLocation?.remoteServerId, projectId)
  const request = projectLocation && { projectLocation, query, limit: LIMIT, searchConfig }
  const { value, error, isLoading } = useLoaded(
    isActive && request && [request],
    async () => (await callHost('searchProjectFiles', request!)).entries,
    { delayMs: query ? TYPING_PAUSE_MS : 0, keepsFormer: true },
  )
  // After a failure, former results are dropped instead of being shown beside the error. The
  // shared empty array keeps its identity between renders.
  return { entries: (error === undefined && value) || NONE, isPending: isLoading, error }
}
