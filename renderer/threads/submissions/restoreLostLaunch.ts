import { makeThreadTitle } from '../../contracts/helpers/makeThreadTitle.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import type { DraftWorktreeSelection } from '../../state/drafts/draftsSlice.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getThread } from '../../state/selectors/records.ts'
import { promptTitleText } from '../../state/threads/threadTitles.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import type { ProjectSubmission } from '../actions/launch/submission.ts'
import { draftChoices, restoreDraftSelection, setDraftChoices, ToolFlagsSchema } from './draftChoices.ts'
import { discardClientSubmission } from './send.ts'
import {
  type ClientSubmission,
  clientSubmissionRecoveryContent,
  launchedThreadId,
  submissionMatchesDraftContent,
  submissionScope,
  submissionTarget,
} from './submissionRecord.ts'
import { listClientSubmissions, setClientSubmissionState } from './submissions.ts'

/**
 * Call if the first message of a new thread never reached the host. Removes the thread, and returns the text
 * to the project's draft. If that draft isn't empty, a notice offers the text instead.
 */
export async function restoreLostLaunch(record: ClientSubmission): Promise<void> {
  // Stop if another window has already marked the message as failed, because that window restores its text.
  if (!(await setClientSubmissionState(record.id, 'failed', { isCertain: true }))) return
  const { checkpoint, configuration } = record.content
  const { ownerId: projectId, selection } = checkpoint
  const later = await takeLaterMessages(record)
  // Read the project's draft only now, because the user may have typed there during the steps above.
  const { draftContents, saveDraftContent } = useAppStore.getState()
  const written = draftContents[projectId] ?? emptyDraft
  const isFree = isEmptyDraft(written)
  const text = isFree ? clientSubmissionRecoveryContent(record) : written
  const since = [...later.map(clientSubmissionRecoveryContent), removeItsThread(record)]
  saveDraftContent(projectId, since.reduce(mergeDraftContent, text))
  if (later.length > 0) {
    await getComposerDraftStore()?.flushDraft('project', projectId)
    for (const { id } of later) await discardClientSubmission(id)
  }
  // The draft may still contain the text, if the window was closed before it could clear the draft.
  const isStillThere = submissionMatchesDraftContent(record, written)
  if (isStillThere) await discardClientSubmission(record.id)
  if (!isFree) return
  setDraftChoices(projectId, launchChoices(configuration as ProjectSubmission))
  if (selection) restoreDraftSelection(projectId, selection)
  await getComposerDraftStore()?.flushDraft('project', projectId)
  await discardClientSubmission(record.id)
}

/**
 * Marks later messages to the same thread as failed and returns them, because no composer would offer them
 * once the thread is gone.
 */
async function takeLaterMessages(record: ClientSubmission): Promise<ClientSubmission[]> {
  const scope = submissionScope('thread', launchedThreadId(record))
  const all = await listClientSubmissions().catch(() => [])
  const sent = all.filter((one) => one.scope === scope && one.state !== 'accepted')
  for (const { id } of sent) await setClientSubmissionState(id, 'failed', { isCertain: true })
  return sent.toSorted((a, b) => a.revision - b.revision)
}

/**
 * Removes the thread that couldn't be created. Returns what the user has typed in its composer since sending
 * the first message. After a reload, this text may be all that is left of the thread.
 */
function removeItsThread(record: ClientSubmission): DraftContent {
  const threadId = launchedThreadId(record)
  const { threadDraftContents, clearThreadDraftContent, view, deleteThread, openDraft } =
    useAppStore.getState()
  const later = threadDraftContents[threadId]
  const row = getThread(threadId)
  // After a reload, desktop windows still show the pane of a thread that is in no list.
  const projectId = row?.projectId ?? submissionTarget(record)?.ownerId
  // If other panes are open, close only the one of this thread, because the user may be writing in another.
  const isAlone = shownPanes(view).join() === threadId
  if (row) deleteThread(threadId)
  else clearThreadDraftContent(threadId)
  if (isAlone && projectId) openDraft(projectId)
  toast.warning(
    t("“{title}” didn't reach its host. You'll find its text where you start a new thread.", {
      title: row?.title ?? titleOf(record),
    }),
  )
  return later ?? emptyDraft
}

function titleOf({ content }: ClientSubmission): string {
  const { prompt, segments } = content.configuration as ProjectSubmission
  return makeThreadTitle(promptTitleText(prompt, segments)) || t('New thread')
}

/**
 * Restores the worktree and tools that were chosen for a new thread, when its text returns to the project's
 * draft.
 */
export function restoreLaunchChoices({ content }: ClientSubmission): void {
  const { intent, configuration, checkpoint } = content
  const projectId = checkpoint.ownerId
  const held = draftChoices(projectId)
  if (intent !== 'launch' || held.worktree) return
  const { worktree, movesChanges, tools } = launchChoices(configuration as ProjectSubmission)
  const known = worktree.worktreePath ? useGitStatusStore.getState().worktrees[projectId] : undefined
  const isThere = known?.some(({ path }) => path === worktree.worktreePath) ?? true
  setDraftChoices(projectId, {
    ...(tools && { tools: { ...held.tools, ...tools } }),
    ...(worktree.isWorktree && isThere && { worktree, movesChanges }),
  })
}

function launchChoices(submission: ProjectSubmission) {
  return {
    worktree: chosenWorktree(submission),
    movesChanges: submission.worktreeTransferUncommitted || undefined,
    tools: ToolFlagsSchema.safeParse(submission.config).data,
  }
}

function chosenWorktree({ existingWorktreePath, ...submission }: ProjectSubmission): DraftWorktreeSelection {
  const { worktreeBranch: branch, worktreeBaseBranch: baseBranch, worktreeIsNewBranch } = submission
  if (existingWorktreePath)
    return { isWorktree: true, worktreePath: existingWorktreePath, ...(branch && { branch }) }
  const isNew = worktreeIsNewBranch === true
  return { isWorktree: isNew, ...(isNew && { isOfLaunch: isNew }), ...(baseBranch && { baseBranch }) }
}
