import { showFailure } from '../../frame/toast/showFailure.ts'
import { managedRootCatalogRead } from '../../remote/catalog/managedRootStatus.ts'
import { useAppStore } from '../../state/app/store.ts'
import { beginAttempt, endAttempt } from '../../threads/submissions/attempts.ts'
import { notifyClientSubmissionsChanged } from '../../threads/submissions/changes.ts'
import { hasClientDraftDatabase } from '../../threads/submissions/database.ts'
import { forgetDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { retireClientSubmission, settleClientSubmission } from '../../threads/submissions/send.ts'
import type { ClientSubmission } from '../../threads/submissions/submissionRecord.ts'
import { listClientSubmissions, readClientSubmission } from '../../threads/submissions/submissions.ts'

/**
 * Continues experiments whose window was closed while it started them. The agents may not have received the
 * prompt yet, because only a window sends it. If some can't start, a notice offers the prompt to the user. Call
 * this once the host's experiments are known.
 */
export async function resumeDraftExperiments(): Promise<void> {
  if (!hasClientDraftDatabase()) return
  const cutOff = (await listClientSubmissions()).filter(isStarting)
  await Promise.all(cutOff.map(({ id }) => resume(id).catch(showFailure)))
}

const isStarting = ({ state, content }: ClientSubmission) =>
  state === 'dispatching' && content.intent === 'experiment'

async function resume(id: string): Promise<void> {
  // Another window may still be starting the experiment, so wait until it has finished.
  await beginAttempt(id)
  try {
    const record = await readClientSubmission(id)
    if (!record || !isStarting(record)) return
    // Update the notice about unsent texts, so that it doesn't offer this experiment's prompt while the
    // agents are being started.
    notifyClientSubmissionsChanged()
    await managedRootCatalogRead()
    const { resumeExperimentLaunch } = await import('../../automation/experiments/launchExperiment.ts')
    const { checkpoint } = record.content
    const clear = () => {
      useAppStore.getState().clearDraftContent(checkpoint.ownerId)
      forgetDraftChoices(checkpoint.ownerId)
    }
    if (await resumeExperimentLaunch(id)) await retireClientSubmission({ id, checkpoint }, clear)
    else await settleClientSubmission(id, 'failed')
  } finally {
    endAttempt(id)
  }
}
