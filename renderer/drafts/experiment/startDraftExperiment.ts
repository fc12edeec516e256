/*
 * Stores the draft's prompt as a submission, launches the experiment under that submission's id,
 * and lets the outcome decide where the prompt ends up. The launcher gets two callbacks:
 * `prepareSegments` stages the attachments and moves the draft into the submission, and
 * `onAccepted` retires the submission and clears the draft. Unless the launch was accepted, the
 * draft is restored at the end.
 */
import { launchExperiment } from '../../automation/experiments/launchExperiment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import {
  createClientSubmission,
  type PreparedSubmission,
  retireClientSubmission,
} from '../../threads/submissions/send.ts'
import { stageSubmissionAttachments } from '../../threads/submissions/staging.ts'
import { markClientSubmissionDispatching } from '../../threads/submissions/submissions.ts'
import { movableDraft } from '../../threads/submissions/movableDraft.ts'
import type { DraftExperimentCandidate } from './useDraftExperiment.ts'

export type DraftExperimentStart = {
  project: Project
  baseBranch: string
  prompt: string
  segments: PromptSegment[]
  content: DraftContent
  candidates: readonly DraftExperimentCandidate[]
}

/**
 * Starts an experiment. The prompt is stored until all candidates have started. If one doesn't start, the
 * prompt returns to the draft. Never rejects.
 */
export async function startDraftExperiment(start: DraftExperimentStart): Promise<void> {
  const { project, baseBranch, prompt, segments, content } = start
  // Drops the fields that only the list in the composer needs, so that the stored configuration
  // and the launcher get the plain specification.
  const candidates = start.candidates.map(({ id: _id, icon: _icon, modelLabel: _label, ...spec }) => spec)
  const draft = movableDraft(project.id, content)
  let submission: PreparedSubmission | undefined
  let isAccepted = false
  try {
    const prepared = await createClientSubmission({
      kind: 'project',
      ownerId: project.id,
      target: project,
      content,
      segments,
      intent: 'experiment',
      configuration: { baseBranch, candidates },
    })
    submission = prepared
    await launchExperiment({
      // If the start is interrupted, `resumeDraftExperiments` finds the experiment by the id of the stored
      // prompt.
      experimentId: prepared.id,
      projectId: project.id,
      baseBranch,
      prompt,
      segments,
      candidates,
      async prepareSegments() {
        const { id, isTargetCurrent } = prepared
        // Staging comes before the mark: if it fails, the record isn't `dispatching` yet, and
        // `resumeDraftExperiments` doesn't pick it up.
        const staged = await stageSubmissionAttachments(
          project,
          prepared.segments,
          `draft-${id}`,
          isTargetCurrent,
        )
        await markClientSubmissionDispatching(id)
        draft.moveTo(prepared)
        return staged
      },
      async onAccepted() {
        // Set this before the await. If retiring fails, the error is shown, but the prompt of an
        // accepted experiment doesn't return to the draft.
        isAccepted = true
        await retireClientSubmission(prepared, () => useAppStore.getState().clearDraftContent(project.id))
      },
    })
  } catch (error) {
    showFailure(error)
  }
  // `submission` is still undefined here if storing the prompt has failed.
  if (!isAccepted) await draft.restore(submission)
}
