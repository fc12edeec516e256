import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import type { DraftOwnerKind } from '../../state/app/env.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { draftIdsOfProject } from '../../state/drafts/draftIdsOfProject.ts'
import { draftRecordName, failedCheckpoint } from '../../state/drafts/draftRecord.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { getThread } from '../../state/selectors/records.ts'
import { toDraftContent } from '../../thread-pane/docks/followUps/addToDraft.ts'
import { EDIT_DRAFT, unsavedQueueEdit } from '../../thread-pane/docks/followUps/queueEdit.ts'
import { typedHandoff } from '../../thread-pane/pane/providerSwitch/typedHandoff.ts'
import { dropRequestDraft, givenAnswers } from '../../thread-pane/requests/formKit/useRequestDraft.ts'
import { readLiveAttempts } from './attempts.ts'
import {
  clientSubmissionRecoveryContent,
  submissionMatchesDraftContent,
  submissionScope,
} from './submissionRecord.ts'
import { addClientSubmission, deleteClientSubmission, listClientSubmissions } from './submissions.ts'

/* Keeps unsent text when its thread or project is removed. The text is stored, and offered to the user
 * where new threads begin. The toast is only a shortcut, and the user may miss it. */

/**
 * Keeps the unsent text of a thread, and then deletes its drafts. Call before the thread is deleted for good,
 * or afterwards with its last known data.
 */
export function keepTextOfThread(threadId: string, thread = getThread(threadId)): void {
  // Don't show a toast for a thread that was already archived, because nobody misses it.
  const title =
    thread && !thread.archived
      ? t('“{title}” was deleted elsewhere while you were writing there.', { title: thread.title })
      : undefined
  keep({ threadIds: [threadId] }, thread ?? {}, title)
}

/**
 * Keeps the unsent text of a project and its threads, and then deletes their drafts. Call before they are
 * removed for good.
 */
export function keepTextOfProject(projectId: string, removedElsewhere?: Project): void {
  const threadIds = useAppStore
    .getState()
    .threads.flatMap((thread) => (thread.projectId === projectId ? thread.id : []))
  const title =
    removedElsewhere &&
    t('“{name}” was removed elsewhere while you were writing there.', { name: removedElsewhere.name })
  const { remoteServerId } = removedElsewhere ?? {}
  keep({ threadIds, projectId }, { goneProjectId: projectId, remoteServerId }, title)
}

type Gone = { threadIds: readonly string[]; projectId?: string }

/** Returns all unsent text about what is gone, also what other windows have stored. */
function readText({ threadIds, projectId }: Gone): DraftContent {
  const ofProject = projectId === undefined ? [] : draftIdsOfProject(projectId)
  const drafts = ofProject.map((id) => draftOf('project', id))
  return [...drafts, ...threadIds.map(readTextOfThread)].reduce(mergeDraftContent, emptyDraft)
}

/**
 * Returns a thread's draft, the prompt for continuing it with another agent, half-written answers, the edited
 * text of a queued message, and text that other views have added to its composer.
 */
function readTextOfThread(threadId: string): DraftContent {
  const handoffId = typedHandoff.read(threadId)?.draftId
  const answers = Object.values(givenAnswers(threadId)).filter(Boolean)
  return [
    draftOf('thread', threadId),
    handoffId ? draftOf('thread', handoffId) : emptyDraft,
    ...answers.map((content) => toDraftContent([{ kind: 'text', content }])),
    toDraftContent(unsavedQueueEdit(threadId)),
    ...(useComposerInputInboxStore.getState().itemsByComposer[threadId] ?? []).map(toDraftContent),
  ].reduce(mergeDraftContent)
}

const draftOf = (kind: DraftOwnerKind, ownerId: string) =>
  getComposerDraftStore()?.latestDraft(kind, ownerId) ?? emptyDraft

function forgetText({ threadIds, projectId }: Gone): void {
  const drafts = getComposerDraftStore()
  for (const threadId of threadIds) {
    const handoffId = typedHandoff.read(threadId)?.draftId
    typedHandoff.forget(threadId)
    for (const draftId of [threadId, handoffId]) {
      if (!draftId) continue
      useAppStore.getState().clearThreadDraftContent(draftId)
      drafts?.remove('thread', draftId, true)
    }
    for (const requestId of [...Object.keys(givenAnswers(threadId)), EDIT_DRAFT])
      dropRequestDraft(threadId, requestId)
    useComposerInputInboxStore.getState().drain(threadId)
  }
  if (projectId === undefined) return
  for (const draftId of draftIdsOfProject(projectId)) drafts?.remove('project', draftId, true)
}

type Place = { projectId?: string; goneProjectId?: string; remoteServerId?: string | undefined }

function keep(gone: Gone, place: Place, title?: string): void {
  // The window of a thread closes now, and might not finish this. The main window does it, so store what was
  // written here last.
  if (isSideChatOrThreadWindow()) {
    getComposerDraftStore()?.flush()
    return
  }
  const offer = (text: KeptText | undefined) => {
    if (!text || !title) return
    toast.warning(title, {
      timeout: 0,
      actionProps: {
        children: t('Keep the text for a new thread'),
        onPress: () => void moveToDraft(text).catch(showFailure),
      },
    })
  }
  ownWindowsClosed(gone.threadIds)
    .then(() => keepOnRecord(gone, place))
    .then(offer)
    .catch(showFailure)
}

/** How long it may take until the text that another window has stored can be read here. */
const ARRIVAL_MS = 1000

/**
 * Resolves once none of these threads has a window of its own, where the user may write until it closes. Also
 * reads what they have written there last.
 */
async function ownWindowsClosed(threadIds: readonly string[]): Promise<void> {
  const { getState, subscribe } = useThreadWindowsStore
  const openOnes = () => threadIds.filter((id) => getState().ownWindowThreadIds.has(id))
  const closing = openOnes()
  if (closing.length === 0) return
  await new Promise<void>((resolve) => {
    const stop = subscribe(() => {
      if (openOnes().length > 0) return
      stop()
      resolve()
    })
  })
  await new Promise((resolve) => setTimeout(resolve, ARRIVAL_MS))
  for (const threadId of closing) getComposerDraftStore()?.refresh('thread', threadId)
}

type KeptText = { draftId: string; projectId: string; content: DraftContent; isElsewhere: boolean }

/**
 * Stores the text for a new thread. The drafts are only deleted after that: if this window closes before,
 * they still have the text.
 */
async function keepOnRecord(gone: Gone, place: Place): Promise<KeptText | undefined> {
  const scopes = gone.threadIds.map((id) => submissionScope('thread', id))
  const isLive = await readLiveAttempts()
  const records = await listClientSubmissions().catch(() => [])
  const unsent = records.filter(
    (one) => scopes.includes(one.scope) && one.state !== 'accepted' && !isLive(one),
  )
  // Read the text only now, because another window may have stored it in the meantime.
  const text = readText(gone)
  const missing = unsent.filter((one) => !submissionMatchesDraftContent(one, text))
  const content = [...missing.map(clientSubmissionRecoveryContent), text].reduce(mergeDraftContent)
  // Other windows keep the same text, too. With the same draft id, only one copy is stored.
  const draftId = `gone:${gone.threadIds[0] ?? gone.projectId}`
  const projectId = projectFor(place)
  if (!projectId) return undefined
  const kept = { draftId, projectId, content, isElsewhere: projectId !== place.projectId }
  if (isEmptyDraft(content)) {
    forgetText(gone)
    const earlier = records.find((one) => one.draftId === draftId)
    return earlier && { ...kept, content: clientSubmissionRecoveryContent(earlier) }
  }
  const draft = { formatVersion: 2, draftId, revision: 1, content } as const
  const record = failedCheckpoint(crypto.randomUUID(), draftRecordName('project', projectId), draft)!
  try {
    await addClientSubmission(record)
  } catch {
    // If the text can't be stored separately, for example because the browser has no database, add it to the
    // draft.
    addToDraft(kept)
    forgetText(gone)
    return undefined
  }
  forgetText(gone)
  for (const { id } of unsent) await deleteClientSubmission(id, true)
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
  const copies = (await listClientSubmissions()).filter(({ draftId }) => draftId === kept.draftId)
  const areDeleted = await Promise.all(copies.map(({ id }) => deleteClientSubmission(id)))
  if (areDeleted.some(Boolean)) addToDraft(kept)
  // The kept text may have been added to the draft of another project, where the user wouldn't look for it.
  // Open that draft.
  if (kept.isElsewhere) useAppStore.getState().openDraft(kept.projectId)
}

function addToDraft({ projectId, content }: KeptText): void {
  const { draftContents, saveDraftContent } = useAppStore.getState()
  saveDraftContent(projectId, mergeDraftContent(draftContents[projectId] ?? emptyDraft, content))
}
