import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { parseJson } from '../contracts/helpers/parseJson.ts'
import { readLiveAttempts } from '../threads/submissions/attempts.ts'
import { hasClientDraftDatabase } from '../threads/submissions/database.ts'
import { reclaimAllClientDraftAssets } from '../threads/submissions/reclaim.ts'
import { discardClientSubmission, retireAcceptedClientSubmission } from '../threads/submissions/send.ts'
import {
  type ClientSubmission,
  isLocalCheckpoint,
  submissionMatchesDraftContent,
} from '../threads/submissions/submissionRecord.ts'
import {
  acceptStagedClientSubmissions,
  listAcceptedClientSubmissions,
  listClientSubmissions,
} from '../threads/submissions/submissions.ts'
import { clientDraftPersistenceError } from '../frame/text/clientDraftPersistenceError.ts'
import { t } from '../frame/text/t.ts'
import { toast } from '../frame/toast/toast.ts'
import type { DraftOwnerKind } from '../state/app/env.ts'
import { useAppStore } from '../state/app/store.ts'
import { type DraftContent, isEmptyDraft } from '../state/drafts/draftContent.ts'
import { DRAFT_SAVE_FAILED_EVENT, getComposerDraftStore } from '../state/drafts/getComposerDraftStore.ts'
import { webStorage } from '../state/persistence/webStorage.ts'

/** Warns the user if this browser can't store unsent text. */
export function watchUnsavedDrafts(): void {
  let told: string | undefined
  window.addEventListener(DRAFT_SAVE_FAILED_EVENT, () => {
    if (told) toast.close(told)
    told = toast.danger(clientDraftPersistenceError().message, {
      description: t('The text stays here until you reload or close this window. Send it, or copy it.'),
    })
  })
}

type StoredDrafts = Record<DraftOwnerKind, Record<string, DraftContent>>

/**
 * Restores the drafts of earlier sessions before composers show them, and clears those that were sent.
 * Messages that may not have reached a host stay stored, and are offered to the user. Never fails: the window
 * starts with the drafts that it could read.
 */
export async function initializeClientDraftRecovery(): Promise<void> {
  let isKept = webStorage() !== undefined
  try {
    const drafts = await restoreDrafts()
    if (hasClientDraftDatabase()) await settleSubmissions(drafts)
  } catch {
    isKept = false
  }
  if (!isKept) onFirstWords(() => window.dispatchEvent(new Event(DRAFT_SAVE_FAILED_EVENT)))
}

/** Calls `tell` as soon as there is a draft with content. Until then, nothing can be lost. */
function onFirstWords(tell: () => void): void {
  const hasWords = ({ draftContents, threadDraftContents }: ReturnType<typeof useAppStore.getState>) =>
    [draftContents, threadDraftContents].some((drafts) =>
      Object.values(drafts).some((draft) => !isEmptyDraft(draft)),
    )
  if (hasWords(useAppStore.getState())) return tell()
  const stop = useAppStore.subscribe((state) => {
    if (!hasWords(state)) return
    stop()
    tell()
  })
}

async function restoreDrafts(): Promise<StoredDrafts> {
  const composerDrafts = getComposerDraftStore()
  if (!composerDrafts) return { project: {}, thread: {} }
  await composerDrafts.flushRequired()
  await composerDrafts.recoverJournals()
  const drafts = { project: composerDrafts.load('project'), thread: composerDrafts.load('thread') }
  useAppStore.setState({ draftContents: drafts.project, threadDraftContents: drafts.thread })
  return drafts
}

async function settleSubmissions(drafts: StoredDrafts): Promise<void> {
  await acceptStagedClientSubmissions()
  for (const { id, scope } of await listAcceptedClientSubmissions()) {
    await retireAcceptedClientSubmission(id, () => clearDraft(scope))
  }
  const submissions = await listClientSubmissions()
  const isLive = await readLiveAttempts()
  for (const submission of submissions) {
    if (!isLive(submission) && isObsolete(submission, drafts)) await discardClientSubmission(submission.id)
  }
  ignoreFailure(reclaimAllClientDraftAssets()) // Retried at the next start.
}

function clearDraft(scope: string) {
  const owner = parseScope(scope)
  const { clearDraftContent, clearThreadDraftContent } = useAppStore.getState()
  if (owner?.kind === 'project') clearDraftContent(owner.id)
  if (owner?.kind === 'thread') clearThreadDraftContent(owner.id)
}

/** Whether the stored copy of an unsent message can be deleted, because its text is still in a draft. */
function isObsolete(submission: ClientSubmission, drafts: StoredDrafts): boolean {
  const { state, scope } = submission
  const owner = parseScope(scope)
  // A host has accepted this message. Its copy only still exists because the clean-up after sending has
  // failed. Keep the copy, so that the clean-up runs again at the next start.
  if (state === 'accepted' || !owner) return false
  // The draft of a new thread is only cleared when its first message is sent. This message wasn't sent, so
  // the draft still contains its text.
  if (owner.kind === 'project' && !isLocalCheckpoint(submission) && state === 'prepared') return true
  if (state !== 'failed' && state !== 'prepared') return false
  const draft = drafts[owner.kind === 'project' ? 'project' : 'thread'][owner.id]
  return submissionMatchesDraftContent(submission, draft)
}

function parseScope(scope: string): { kind: string; id: string } | null {
  const parsed = parseJson(scope)
  if (!Array.isArray(parsed) || parsed.length !== 2) return null
  const [kind, id] = parsed as unknown[]
  return typeof kind === 'string' && typeof id === 'string' ? { kind, id } : null
}
