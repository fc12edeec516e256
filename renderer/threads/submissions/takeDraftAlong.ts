import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  type DraftContent,
  draftContentAfter,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { getLaunchedThread } from '../../state/selectors/records.ts'
import { draftChoices, forgetDraftChoices, giveBackSelection, setDraftChoices } from './draftChoices.ts'
import { discardClientSubmission, type PreparedSubmission, settleClientSubmission } from './send.ts'
import { isPendingLaunchSubmission } from './submissionRecord.ts'
import { readClientSubmission } from './submissions.ts'

/**
 * A project's draft on its way to a host. Once it goes out, the send's record holds the text, and the project's next draft
 * begins empty. A launch that fails gives it back, unless something else stands there by then: the record stays, and the
 * recovery notice offers it.
 */
export function takeDraftAlong(projectId: string, content: DraftContent) {
  const drafts = getComposerDraftStore()
  const choices = draftChoices(projectId)
  let leaving: Promise<boolean> | undefined
  return {
    leave({ id, checkpoint }: PreparedSubmission): void {
      const clear = () => {
        useAppStore.getState().clearDraftContent(projectId)
        forgetDraftChoices(projectId)
      }
      const { draftContents, saveThreadDraftContent } = useAppStore.getState()
      const written = draftContents[projectId] ?? content
      const added = draftContentAfter(content, written)
      const thread = getLaunchedThread(id)
      if (thread && added && !isSameData(written, content)) {
        // Whoever wrote on while the message was on its way now does so in its thread. It may be a blank alone.
        if (!isEmptyDraft(added)) saveThreadDraftContent(thread.id, added)
        drafts?.remove('project', projectId, true)
        clear()
        leaving = Promise.resolve(true)
        return
      }
      leaving = drafts?.acknowledge(checkpoint, clear).catch(() => false)
    },

    async comeBack(submission: PreparedSubmission | undefined): Promise<void> {
      // Its record may say from the start that a host could have it.
      if (submission && !leaving) await settleClientSubmission(submission.id, 'failed').catch(() => undefined)
      const hasLeft = (await leaving) ?? false
      const record = submission && (await readClientSubmission(submission.id).catch(() => undefined))
      // Back in the draft, one more Enter could start it twice.
      if (hasLeft && record && isPendingLaunchSubmission(record)) return
      const { draftContents, saveDraftContent } = useAppStore.getState()
      const written = draftContents[projectId] ?? emptyDraft
      const isFree = isEmptyDraft(written)
      if (hasLeft && record && !isFree) return settleClientSubmission(record.id, 'failed')
      if (hasLeft || isFree) saveDraftContent(projectId, mergeDraftContent(content, written))
      if (isFree) {
        // What was chosen since was meant for the next text.
        forgetDraftChoices(projectId)
        setDraftChoices(projectId, choices)
      }
      const selection = hasLeft && submission?.checkpoint.selection
      if (selection) giveBackSelection(projectId, selection)
      await discardClientSubmission(submission?.id)
    },
  }
}
