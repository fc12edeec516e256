import type { Experiment, ExperimentCrown } from '../../contracts/records/automation/experiment.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { getExperimentById, useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import { candidateIds } from './candidateThreads.ts'
import { closeExperimentNotices } from './experimentNotices.ts'
import { commitManagedExperimentChange } from './rootExperimentAuthority.ts'

/** Stores the winner that the user has selected. The change shows immediately. */
export async function crownExperimentCandidate(experimentId: string, threadId: string): Promise<void> {
  const experiment = getExperimentById(experimentId)
  if (!experiment || experiment.status === 'decided' || !candidateIds(experiment).includes(threadId)) return
  closeExperimentNotices(experimentId)
  const crown = { threadId, source: 'user', createdAt: new Date().toISOString() } as const
  useExperimentsStore.getState().upsertExperiment(withCrown(experiment, crown))
  if (!(await storeCrown(experimentId, crown).catch(showFailure))) return
  captureProductEvent('experiment.winner_selected', () => ({
    candidate_count: experiment.candidates.length,
    source: 'user',
  }))
}

/** Stores the winner of an experiment. Resolves to null if another window has already merged a winner. */
export function storeCrown(experimentId: string, crown: ExperimentCrown): Promise<Experiment | null> {
  return commitManagedExperimentChange(experimentId, (experiment) =>
    experiment.status === 'decided' ? null : { record: withCrown(experiment, crown) },
  )
}

const withCrown = (experiment: Experiment, crown: ExperimentCrown): Experiment => ({
  ...experiment,
  crown,
  updatedAt: crown.createdAt,
})
