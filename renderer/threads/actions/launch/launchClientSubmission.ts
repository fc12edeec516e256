import type { Project } from '../../../contracts/records/projects/project.ts'
import { clientDraftRetirementError } from '../outcomes/clientDraftRetirementError.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { launchProjectSubmission } from './launchProjectSubmission.ts'
import type { ProjectSubmission, SubmissionOptions, SubmissionOutcome } from './submission.ts'
import { settleClientSubmission } from '../../submissions/send.ts'

/**
 * Starts a new thread from a stored draft, and records the outcome with the draft, so that the prompt is
 * neither lost nor sent twice, whatever happens to this window.
 */
export async function launchClientSubmission(
  project: Project,
  submission: ProjectSubmission & { clientSubmissionId?: string | undefined },
  options?: SubmissionOptions,
): Promise<SubmissionOutcome> {
  const { clientSubmissionId } = submission
  let outcome: SubmissionOutcome
  try {
    outcome = await launchProjectSubmission(project, submission, options)
  } catch (error) {
    await settleQuietly(clientSubmissionId, isOutcomeUncertainError(error) ? 'uncertain' : 'failed')
    throw error
  }
  const isAccepted = outcome === 'accepted'
  try {
    await settleClientSubmission(clientSubmissionId, isAccepted ? 'accepted' : 'failed')
  } catch (error) {
    await settleQuietly(clientSubmissionId, 'uncertain')
    throw clientDraftRetirementError(error, isAccepted)
  }
  return outcome
}

/**
 * Records how the launch ended. Ignores a failure to do so, because the user must see the error of the launch
 * instead.
 */
async function settleQuietly(submissionId: string | undefined, state: 'uncertain' | 'failed'): Promise<void> {
  await settleClientSubmission(submissionId, state).catch(() => undefined)
}
