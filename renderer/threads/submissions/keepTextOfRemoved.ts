import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  listDraftAssetPaths,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { draftRecordName, failedCheckpoint } from '../../state/drafts/draftRecord.ts'
import { getThread } from '../../state/selectors/records.ts'
import { typedHandoff } from '../../thread-pane/pane/providerSwitch/typedHandoff.ts'
import { dropRequestDraft, givenAnswers } from '../../thread-pane/requests/formKit/useRequestDraft.ts'
import { readLiveAttempts } from './attempts.ts'
import { retainClientDraftAsset } from './reclaim.ts'
import {
  clientSubmissionRecoveryContent,
  submissionMatchesDraftContent,
  submissionScope,
} from './submissionRecord.ts'
import { addClientSubmission, deleteClientSubmission, listClientSubmissions } from './submissions.ts'

/* Keeps unsent text when its thread or project is removed. The text is stored, and offered to the user
 * where new threads begin. The toast is only a shortcut, and the user may miss it. */

/**
 * Keeps the unsent text of a thread. Call before the thread is deleted for good, or afterwards with its last
 * known data.
 */
export function keepTextOfThread(threadId: string, thread = getThread(threadId)): void {
  // Don't show a toast for a thread that was already archived, because nobody misses it.
  const title =
    thread && !thread.archived
      ? t('“{title}” was deleted elsewhere while you were writing there.', { title: thread.title })
      : undefined
  keep(takeTextOfThread(threadId), [threadId], thread ?? {}, title)
}

/** Keeps the unsent text of a project and its threads. Call before they are removed for good. */
export function keepTextOfProject(projectId: string, removedElsewhere?: Project): void {
  const { threads, draftContents } = useAppStore.getState()
  const threadIds = threads.flatMap((thread) => (thread.projectId === projectId ? thread.id : []))
  const text = [draftContents[projectId] ?? emptyDraft, ...threadIds.map(takeTextOfThread)]
  const title =
    removedElsewhere &&
    t('“{name}” was removed elsewhere while you were writing there.', { name: removedElsewhere.name })
  const { remoteServerId } = removedElsewhere ?? {}
  keep(text.reduce(mergeDraftContent), threadIds, { goneProjectId: projectId, remoteServerId }, title)
}

/**
 * Collects and clears a thread's draft, the prompt for continuing it with another agent, half-written
 * answers, and text that other views have added to its composer.
 */
function takeTextOfThread(threadId: string): DraftContent {
  const { threadDraftContents, clearThreadDraftContent } = useAppStore.getState()
  const handoffId = typedHandoff.read(threadId)?.draftId
  const answers = Object.entries(givenAnswers(threadId))
  const texts = [
    threadDraftContents[threadId] ?? emptyDraft,
    (handoffId && threadDraftContents[handoffId]) || emptyDraft,
    ...answers.map(([, content]) => (content ? textDraft([{ kind: 'text', content }]) : emptyDraft)),
    ...useComposerInputInboxStore.getState().drain(threadId).map(textDraft),
  ]
  for (const [requestId] of answers) dropRequestDraft(threadId, requestId)
  if (handoffId) {
    typedHandoff.forget(threadId)
    clearThreadDraftContent(handoffId)
  }
  return texts.reduce(mergeDraftContent)
}

const textDraft = (segments: DraftContent['segments']): DraftContent => ({ segments, attachments: [] })

type Place = { projectId?: string; goneProjectId?: string; remoteServerId?: string | undefined }

function keep(text: DraftContent, threadIds: readonly string[], place: Place, title?: string): void {
  const releases = listDraftAssetPaths(text).map(retainClientDraftAsset)
  const kept = keepOnRecord(text, threadIds, place)
  void kept.catch(showFailure).finally(() => releases.forEach((release) => release()))
  if (!title || isEmptyDraft(text)) return
  toast.warning(title, {
    timeout: 0,
    actionProps: {
      children: t('Keep the text for a new thread'),
      onPress: () => void kept.then((record) => record && moveToDraft(record)).catch(showFailure),
    },
  })
}

type KeptText = { id: string; projectId: string; content: DraftContent; isElsewhere: boolean }

async function keepOnRecord(
  text: DraftContent,
  threadIds: readonly string[],
  place: Place,
): Promise<KeptText | undefined> {
  const scopes = threadIds.map((id) => submissionScope('thread', id))
  const isLive = await readLiveAttempts()
  const unsent = (await listClientSubmissions().catch(() => [])).filter(
    (one) => scopes.includes(one.scope) && one.state !== 'accepted' && !isLive(one),
  )
  const missing = unsent.filter((one) => !submissionMatchesDraftContent(one, text))
  const content = [...missing.map(clientSubmissionRecoveryContent), text].reduce(mergeDraftContent)
  const projectId = projectFor(place)
  if (isEmptyDraft(content) || !projectId) return undefined
  // Other windows store the same text, too. With the same draft id, only one copy is kept.
  const draftId = `gone:${threadIds[0] ?? place.goneProjectId}`
  const id = crypto.randomUUID()
  const draft = { formatVersion: 2, draftId, revision: 1, content } as const
  const kept = { id, projectId, content, isElsewhere: projectId !== place.projectId }
  try {
    await addClientSubmission(failedCheckpoint(id, draftRecordName('project', projectId), draft)!)
  } catch {
    // If the text can't be stored separately, for example because the browser has no database, add it to the
    // draft.
    addToDraft(kept)
    return undefined
  }
  for (const { id: unsentId } of unsent) await deleteClientSubmission(unsentId, true)
  return kept
}

function projectFor({ projectId, goneProjectId, remoteServerId }: Place): string | undefined {
  const projects = useAppStore.getState().projects.filter(({ id }) => id !== goneProjectId)
  const isOfHost = (project: Project) => project.remoteServerId === remoteServerId
  const project =
    projects.find(({ id }) => id === projectId) ??
    projects.find((other) => isHomeProject(other) && isOfHost(other)) ??
    projects[0]
  return project?.id
}

async function moveToDraft(kept: KeptText): Promise<void> {
  // Add the text only if its stored copy still existed. If not, the user has deleted the text, or another
  // window has already moved it to the draft.
  if (await deleteClientSubmission(kept.id)) addToDraft(kept)
  // The kept text may have been added to the draft of another project, where the user wouldn't look for it.
  // Open that draft.
  if (kept.isElsewhere) useAppStore.getState().openDraft(kept.projectId)
}

function addToDraft({ projectId, content }: KeptText): void {
  const { draftContents, saveDraftContent } = useAppStore.getState()
  saveDraftContent(projectId, mergeDraftContent(draftContents[projectId] ?? emptyDraft, content))
}
