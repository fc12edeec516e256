import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import { ports as hydrationPorts } from '../../state/hydration/ports.ts'

/* An experiment owns the threads of its candidates: they start, end and go with it. */

export function findExperimentByCandidateThread(threadId: string): Experiment | undefined {
  return hydrationPorts
    .listExperiments()
    .find(({ candidates }) => candidates.some((candidate) => candidate.threadId === threadId))
}

export function getExperimentById(experimentId: string): Experiment | undefined {
  return hydrationPorts.listExperiments().find(({ id }) => id === experimentId)
}
