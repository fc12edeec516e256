import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { ExperimentCandidate } from '../../../contracts/records/automation/experiment.ts'
import type { GitStatusEntry } from '../../../contracts/records/git/gitStatus.ts'
import { locationAtPath, type ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { createSharedAnswers } from '../../../frame/util/sharedAnswers.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'

type Stats = ProcedureResult<'getExperimentCandidateStats'>

type Source = {
  projectLocation: ProjectLocation
  worktreePath: string | undefined
  baseCommit: string
  worktreeState: ExperimentCandidate['worktreeState']
  status: GitStatusEntry | undefined
  isActive: boolean
}

const RETRY_MS = 2000

/**
 * The numbers of changed files and lines. Cached by worktree and base commit, so that they show immediately
 * when the view opens again.
 */
const shared = createSharedAnswers<Stats>()

/**
 * Returns what an agent has changed since the base commit, including uncommitted changes. Reloads this when
 * the agent's files change.
 */
export function useCandidateStats(source: Source): {
  stats: Stats | 'loading' | 'unavailable'
  isRefreshing: boolean
} {
  const { worktreePath, baseCommit, worktreeState, isActive } = source
  const { value, error, isLoading } = useLoaded(
    worktreePath !== undefined && [worktreePath, baseCommit],
    () => {
      const projectLocation = locationAtPath(source.projectLocation, worktreePath!)
      return callHost('getExperimentCandidateStats', { projectLocation, baseRef: baseCommit })
    },
    {
      version: [worktreeState, isActive, fingerprint(source.status)],
      pollMs: (_stats, failure) => (isActive && failure !== undefined ? RETRY_MS : undefined),
      shared,
    },
  )
  if (!worktreePath)
    return { stats: worktreeState === 'pending' ? 'loading' : 'unavailable', isRefreshing: false }
  const hasGivenUp = error !== undefined && !isActive && !isLoading
  return { stats: hasGivenUp ? 'unavailable' : (value ?? 'loading'), isRefreshing: isLoading }
}

function fingerprint(status: GitStatusEntry | undefined): string {
  return status ? JSON.stringify([status.headSha, status.staged, status.unstaged]) : ''
}
