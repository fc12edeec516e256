import { locationAtPath } from '../../contracts/records/projects/location.ts'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { getProject } from '../../state/selectors/records.ts'
import { type LossSearch, searchForLosses } from '../../threads/actions/worktrees/worktreeLosses.tsx'

/**
 * Searches for what would be lost with the remaining worktrees of an experiment. The changes of the candidate
 * `mergedThreadId` aren't lost, because they are merged first.
 */
export function searchExperimentForLosses(experimentId: string, mergedThreadId?: string): LossSearch {
  const experiment = getExperimentById(experimentId)
  const project = experiment && getProject(experiment.projectId)
  const worktrees = (experiment?.candidates ?? []).flatMap(({ threadId, worktreePath, worktreeState }) =>
    project && worktreePath && worktreeState !== 'removed'
      ? { threadId, location: locationAtPath(project.location, worktreePath) }
      : [],
  )
  return searchForLosses(
    worktrees.map(({ location }) => location),
    worktrees.find(({ threadId }) => threadId === mergedThreadId)?.location,
  )
}
