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
import { draftChoices, forgetDraftChoices, restoreDraftSelection, setDraftChoices } from './draftChoices.ts'
import { discardClientSubmission, type PreparedSubmission, settleClientSubmission } from './send.ts'
import { isPendingLaunchSubmission } from './submissionRecord.ts'
import { readClientSubmission } from './submissions.ts'

/**
 * Manages a project's draft while a new thread is created from it. `moveTo` moves the draft into the stored
 * copy of the message, so that the next draft begins empty. Call `restore` if the thread couldn't be created.
 * If the user has written something else by then, a notice offers the earlier text.
 */
export function movableDraft(projectId: string, content: DraftContent) {
  const drafts = getComposerDraftStore()
  const choices = draftChoices(projectId)
  let moving: Promise<boolean> | undefined
  return {
    moveTo({ id, checkpoint }: PreparedSubmission): void {
      const clear = () => {
        useAppStore.getState().clearDraftContent(projectId)
        forgetDraftChoices(projectId)
      }
      const { draftContents, saveThreadDraftContent } = useAppStore.getState()
      const written = draftContents[projectId] ?? content
      const added = draftContentAfter(content, written)
      const thread = getLaunchedThread(id)
      if (thread && added && !isSameData(written, content)) {
        // What the user has added while the message was being sent moves to the new thread, unless it is only
        // whitespace.
        if (!isEmptyDraft(added)) saveThreadDraftContent(thread.id, added)
        drafts?.remove('project', projectId, true)
        clear()
        moving = Promise.resolve(true)
        return
      }
      moving = drafts?.acknowledge(checkpoint, clear).catch(() => false)
    },

    async restore(submission: PreparedSubmission | undefined): Promise<void> {
      // Mark the stored message as failed. As long as it says that a host may have received it, it isn't
      // deleted below.
      if (submission && !moving) await settleClientSubmission(submission.id, 'failed').catch(() => undefined)
      const hasMoved = (await moving) ?? false
      const record = submission && (await readClientSubmission(submission.id).catch(() => undefined))
      // A host may have started the thread. With the text back in the draft, pressing Enter
      // again could start it twice.
      if (hasMoved && record && isPendingLaunchSubmission(record)) return
      const { draftContents, saveDraftContent } = useAppStore.getState()
      const written = draftContents[projectId] ?? emptyDraft
      const isFree = isEmptyDraft(written)
      if (hasMoved && record && !isFree) return settleClientSubmission(record.id, 'failed')
      if (hasMoved || isFree) saveDraftContent(projectId, mergeDraftContent(content, written))
      if (isFree) {
        // While the thread was being created, the user may have chosen a worktree and tools for the next
        // text. Replace them with those of the text that returns to the draft.
        forgetDraftChoices(projectId)
        setDraftChoices(projectId, choices)
      }
      const selection = hasMoved && submission?.checkpoint.selection
      if (selection) restoreDraftSelection(projectId, selection)
      // The thread is still in the list with its message, for example if the user didn't trust the project's
      // files. Only this window has it, so keep the stored copy in case the user replaces the draft.
      if (submission && hasMoved && getLaunchedThread(submission.id))
        return settleClientSubmission(submission.id, 'failed')
      await discardClientSubmission(submission?.id)
    },
  }
}
