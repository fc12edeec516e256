import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { type Seen, seenNow } from '../../runtime/connections/seenNow.ts'
import { getProject, getThread } from '../../state/selectors/records.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { askToDeleteLaterWork } from './askToDeleteLaterWork.tsx'
import { deleteCandidateThreads, retireThreads } from './candidateThreads.ts'
import {
  asRemoved,
  closeAndRemoveCandidates,
  isRemoved,
  refreshProject,
  type Removal,
} from './candidateWorktrees.ts'
import { closeExperimentNotices } from './experimentNotices.ts'
import { commitManagedExperimentChange, commitManagedExperimentRemoval } from './rootExperimentAuthority.ts'
import { inTurn, isAuthorityAvailable, withExperimentOperation } from './withExperimentOperation.ts'

/**
 * Removes the remaining worktrees of an experiment whose winner was chosen. Resolves to true if none is left.
 */
export function retryExperimentCleanup(experimentId: string): Promise<boolean> {
  const seenAtPress = seenNow()
  return withExperimentOperation(experimentId, async (experiment, project) => {
    if (experiment.status !== 'decided') return false
    const seen = hasLaterWork(experiment) ? await askToDeleteLaterWork(experimentId) : seenAtPress
    return seen !== undefined && cleanUpExperiment(experiment, project, seen)
  })
}

/** Whether an agent has continued to work in a remaining worktree since the winner was chosen. */
const hasLaterWork = ({ candidates, crown }: Experiment): boolean =>
  candidates.some(
    (candidate) =>
      !isRemoved(candidate) &&
      (getThread(candidate.threadId)?.lastTurnEndedAt ?? '') > (crown?.createdAt ?? ''),
  )

/**
 * Removes the experiment's worktrees, except for those whose agents somebody has written to since the user
 * confirmed this. Never rejects: if some can't be removed, shows a warning and keeps them listed in the
 * experiment, so that the user can try again.
 */
export async function cleanUpExperiment(
  experiment: Experiment,
  project: Project,
  seen: Seen,
): Promise<boolean> {
  const left = experiment.candidates.filter((candidate) => !isRemoved(candidate))
  const isComplete = await recordRemoval(experiment.id, await closeAndRemoveCandidates(project, left, seen))
  refreshProject(project)
  return isComplete
}

/**
 * Deletes the experiment with its threads and worktrees. If a worktree can't be removed, keeps the
 * experiment's record, which is needed to find the worktree. The same applies if somebody has written to one of
 * its agents since the user confirmed this.
 */
export async function discardExperiment(experimentId: string, seen = seenNow()): Promise<boolean> {
  closeExperimentNotices(experimentId)
  if (!getExperimentById(experimentId) || !(await isAuthorityAvailable())) return false
  return inTurn(experimentId, async () => {
    // Look the experiment up now, because it may have ended while this call waited for other operations. Its
    // threads have then become ordinary ones and must not be deleted.
    const experiment = getExperimentById(experimentId)
    if (!experiment) return false
    const project = getProject(experiment.projectId)
    const removal = await closeAndRemoveCandidates(project, experiment.candidates, seen)
    if (project) refreshProject(project)
    if (!removal.isComplete) return recordRemoval(experimentId, removal)
    try {
      await commitManagedExperimentRemoval(experimentId, 'delete')
    } catch (error) {
      showFailure(error)
      return false
    }
    deleteCandidateThreads(experiment)
    captureProductEvent('experiment.completed', () => ({
      action: 'discarded',
      candidate_count: experiment.candidates.length,
      cleanup_complete: true,
    }))
    return true
  })
}

async function recordRemoval(
  experimentId: string,
  { removedIds, isComplete, reason }: Removal,
): Promise<boolean> {
  retireThreads(removedIds)
  try {
    await commitManagedExperimentChange(experimentId, (experiment) => {
      const gone = experiment.candidates.filter((one) => removedIds.includes(one.threadId) && !isRemoved(one))
      if (gone.length === 0) return null
      const candidates = experiment.candidates.map((one) => (gone.includes(one) ? asRemoved(one) : one))
      return {
        record: { ...experiment, candidates, updatedAt: new Date().toISOString() },
        rows: gone.map(({ threadId }) => ({ threadId, worktree: null, retire: 'done' })),
      }
    })
  } catch (error) {
    warnOfIncompleteCleanup(translateErrorMessage(error))
    return false
  }
  if (!isComplete) warnOfIncompleteCleanup(reason)
  return isComplete
}

export function warnOfIncompleteCleanup(reason = ''): void {
  toast.warning(t("The experiment's cleanup is incomplete. {reason}", { reason }))
}
