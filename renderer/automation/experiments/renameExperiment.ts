/*
 * Changes an experiment's title in the stored record and in the group name of its threads. The
 * host's record and thread rows change in one command, and this window's threads follow after it
 * succeeded.
 */
import { showFailure } from '../../frame/toast/showFailure.ts'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { candidateIds, patchThreads } from './candidateThreads.ts'
import { commitManagedExperimentChange } from './rootExperimentAuthority.ts'

export function renameExperiment(experimentId: string, title: string): void {
  const trimmed = title.trim()
  const experiment = getExperimentById(experimentId)
  // An empty or unchanged title is ignored without a message, so " Foo " does nothing if the title
  // is already "Foo".
  if (experiment && trimmed && trimmed !== experiment.title)
    storeExperimentTitle(experimentId, trimmed).catch(showFailure)
}

/**
 * Stores the experiment's title. With `replacedTitle`, only if that is still the current one, so that a
 * generated title never replaces the user's.
 */
export async function storeExperimentTitle(
  experimentId: string,
  title: string,
  replacedTitle?: string,
): Promise<void> {
  const stored = await commitManagedExperimentChange(experimentId, (experiment) => {
    // Checked inside the callback, so it also holds for the newer record after a conflict.
    if (replacedTitle !== undefined && experiment.title !== replacedTitle) return null
    return {
      record: { ...experiment, title, updatedAt: new Date().toISOString() },
      rows: candidateIds(experiment).map((threadId) => ({ threadId, groupName: title })),
    }
  })
  // Null means that the title was left alone, so the threads keep their group name.
  if (stored) patchThreads(candidateIds(stored), { groupName: stored.title })
}
