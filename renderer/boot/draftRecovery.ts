import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import { clientDraftPersistenceError } from '../frame/text/clientDraftPersistenceError.ts'
import { t } from '../frame/text/t.ts'
import { toast } from '../frame/toast/toast.ts'
import type { DraftOwnerKind } from '../state/app/env.ts'
import { useAppStore } from '../state/app/store.ts'
import type { DraftContent } from '../state/drafts/draftContent.ts'
import { DRAFT_SAVE_FAILED_EVENT, getComposerDraftStore } from '../state/drafts/getComposerDraftStore.ts'
import { type ClientSubmission, type ClientSubmissions, ports } from './ports.ts'

/** Tells the user of unsent text that this browser can't keep. */
export function watchUnsavedDrafts(): void {
  window.addEventListener(DRAFT_SAVE_FAILED_EVENT, () => {
    toast.danger(clientDraftPersistenceError().message, {
      description: t('The text stays here until you reload or close this window. Send it, or copy it.'),
    })
  })
}

type StoredDrafts = Record<DraftOwnerKind, Record<string, DraftContent>>

/**
 * Settles what earlier sessions left unfinished, before composers show their drafts. What remains afterwards is offered
 * to the user. Never fails: the window starts with the drafts it could read.
 */
export async function initializeClientDraftRecovery(): Promise<void> {
  try {
    const drafts = await restoreDrafts()
    if (ports.submissions) await settleSubmissions(ports.submissions, drafts)
  } catch {
    window.dispatchEvent(new Event(DRAFT_SAVE_FAILED_EVENT))
  }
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

async function settleSubmissions(submissions: ClientSubmissions, drafts: StoredDrafts): Promise<void> {
  await submissions.acceptStagedClientSubmissions()
  for (const { id, scope } of await submissions.listAcceptedClientSubmissions()) {
    await submissions.retireAcceptedClientSubmission(id, () => clearDraft(scope))
  }
  for (const submission of await submissions.listClientSubmissions()) {
    if (isObsolete(submission, submissions, drafts)) await submissions.discardClientSubmission(submission.id)
  }
  ignoreFailure(submissions.reclaimAllClientDraftAssets()) // Tried again at the next start.
}

function clearDraft(scope: string) {
  const owner = parseScope(scope)
  const { clearDraftContent, clearThreadDraftContent } = useAppStore.getState()
  if (owner?.kind === 'project') clearDraftContent(owner.id)
  if (owner?.kind === 'thread') clearThreadDraftContent(owner.id)
}

/** Whether the user loses nothing with the record: the text stands in a draft, or went to a host. */
function isObsolete(
  submission: ClientSubmission,
  { isPendingLaunchSubmission, submissionMatchesDraftContent }: ClientSubmissions,
  drafts: StoredDrafts,
): boolean {
  const { state, scope, target } = submission
  const owner = parseScope(scope)
  // A retirement that did not happen above is left for a later start.
  if (state === 'accepted' || !owner) return false
  if (owner.kind === 'project' && target !== 'local-checkpoint') return !isPendingLaunchSubmission(submission)
  if (state !== 'failed' && state !== 'prepared') return false
  const draft = drafts[owner.kind === 'project' ? 'project' : 'thread'][owner.id]
  return submissionMatchesDraftContent(submission, draft)
}

function parseScope(scope: string): { kind: string; id: string } | null {
  try {
    const parsed: unknown = JSON.parse(scope)
    if (!Array.isArray(parsed) || parsed.length !== 2) return null
    const [kind, id] = parsed as unknown[]
    return typeof kind === 'string' && typeof id === 'string' ? { kind, id } : null
  } catch {
    return null
  }
}
