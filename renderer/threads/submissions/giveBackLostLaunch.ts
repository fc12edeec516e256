import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import type { ProjectSubmission } from '../actions/launch/submission.ts'
import { setDraftChoices } from './draftChoices.ts'
import { discardClientSubmission } from './send.ts'
import { type ClientSubmission, clientSubmissionRecoveryContent } from './submissionRecord.ts'
import { setClientSubmissionState } from './submissions.ts'

/**
 * For a launch that no host has. The thread that it has shown goes, and its text is back in the project's draft, as that of
 * a launch that was refused. Where something else stands there by now, the recovery notice offers it.
 */
export async function giveBackLostLaunch(record: ClientSubmission): Promise<void> {
  // Another window may have come first.
  if (!(await setClientSubmissionState(record.id, 'failed', { isCertain: true }))) return
  const { checkpoint, configuration } = record.content
  const { ownerId: projectId, selection } = checkpoint
  const { draftContents, saveDraftContent } = useAppStore.getState()
  const written = draftContents[projectId] ?? emptyDraft
  const isFree = isEmptyDraft(written)
  const text = isFree ? clientSubmissionRecoveryContent(record) : written
  saveDraftContent(projectId, mergeDraftContent(text, removeItsThread(record)))
  if (!isFree) return
  setDraftChoices(projectId, { worktree: chosenWorktree(configuration as ProjectSubmission) })
  const drafts = getComposerDraftStore()
  if (selection) drafts?.saveSelection('project', projectId, selection)
  await drafts?.flushDraft('project', projectId)
  await discardClientSubmission(record.id)
}

/** Answers what was written in it since. */
function removeItsThread({ id }: ClientSubmission): DraftContent {
  const { threads, threadDraftContents, view, deleteThread, openDraft } = useAppStore.getState()
  const row = threads.find((thread) => thread.id === id || thread.remoteId === id)
  if (!row) return emptyDraft
  const later = threadDraftContents[row.id]
  const isShown = shownPanes(view).includes(row.id)
  deleteThread(row.id)
  if (isShown) openDraft(row.projectId)
  toast.warning(
    t("“{title}” didn't reach its host. Its text waits where you start a new thread.", {
      title: row.title,
    }),
  )
  return later ?? emptyDraft
}

function chosenWorktree({ existingWorktreePath, ...submission }: ProjectSubmission) {
  const { worktreeBranch: branch, worktreeBaseBranch: baseBranch, worktreeIsNewBranch } = submission
  if (existingWorktreePath)
    return { isWorktree: true, worktreePath: existingWorktreePath, ...(branch && { branch }) }
  return { isWorktree: worktreeIsNewBranch === true, ...(baseBranch && { baseBranch }) }
}
