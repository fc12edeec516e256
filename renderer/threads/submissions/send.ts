import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { DraftOwnerKind } from '../../state/app/env.ts'
import { useAppStore } from '../../state/app/store.ts'
import { type DraftContent, listDraftAssetPaths } from '../../state/drafts/draftContent.ts'
import type { DraftCheckpoint } from '../../state/drafts/draftRecord.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import type { InputOutcome } from '../actions/input/deliverThreadInput.ts'
import { clientDraftRetirementError } from '../actions/outcomes/clientDraftRetirementError.ts'
import { beginAttempt, endAttempt, readLiveAttempts } from './attempts.ts'
import { hasClientDraftDatabase } from './database.ts'
import { failToPersist, outcomeUnknownMessage, targetChangedError } from './errors.ts'
import { findOutWhetherArrived } from './findOutWhetherArrived.ts'
import { reclaimClientDraftAssets } from './reclaim.ts'
import { resolveDraftAttachmentsForTarget, type SubmissionTarget, watchTarget } from './staging.ts'
import {
  type ClientSubmission,
  type ClientSubmissionState,
  isPendingLaunchSubmission,
  mayHaveReachedHost,
  type SubmissionIntent,
  submissionMatchesDraftContent,
  submissionScope,
} from './submissionRecord.ts'
import {
  addClientSubmission,
  ClientSubmissionConflictError,
  deleteClientSubmission,
  listClientSubmissions,
  markClientSubmissionDispatching,
  readClientSubmission,
  setClientSubmissionState,
} from './submissions.ts'

/* A copy of each message is stored before any host receives it, and deleted only when its draft is
 * cleared. So the text isn't lost if the window closes meanwhile. */

export type SubmissionRequest = {
  kind: DraftOwnerKind
  ownerId: string
  target: SubmissionTarget
  content: DraftContent
  /** The message as a list of segments, including one for each attachment. */
  segments: PromptSegment[]
  intent: SubmissionIntent
  /** Everything that is needed to send the message again. */
  configuration: unknown
  /**
   * Set if no files have to be uploaded first. The message is then stored and marked as being sent in a
   * single database write, so that it is sent even if the user closes the page right after pressing Enter.
   */
  leavesAtOnce?: boolean
}

export type PreparedSubmission = {
  id: string
  checkpoint: DraftCheckpoint
  segments: PromptSegment[]
  isTargetCurrent: () => boolean
  /** Whether the stored copy already says that a host may have received the message. */
  leavesAtOnce?: boolean
}

/**
 * Stores a message that is about to be sent, without uploading its files. The caller must later call
 * `retireClientSubmission`, `discardClientSubmission` or `settleClientSubmission`.
 */
export async function createClientSubmission(request: SubmissionRequest): Promise<PreparedSubmission> {
  const { kind, ownerId, target, intent, configuration, leavesAtOnce = false } = request
  const isTargetCurrent = watchTarget(target)
  const id = crypto.randomUUID()
  const checkpoint = await (getComposerDraftStore() ?? failToPersist())
    .checkpoint(kind, ownerId, request.content)
    .catch(failToPersist)
  const { content, draftId, revision } = checkpoint

  if (!isTargetCurrent()) throw targetChangedError()
  const resolved = await resolveDraftAttachmentsForTarget(content, target)
  if (!isTargetCurrent()) throw targetChangedError()

  const byPath = new Map(content.attachments.map(({ path }, index) => [path, resolved[index]]))
  const resolve = (segment: PromptSegment) =>
    (segment.kind === 'attachment' && byPath.get(segment.path)) || segment
  const segments = request.segments.map(resolve)
  const recoveryContent = {
    segments: content.segments.map(resolve),
    attachments: content.attachments.map((one) => ({ ...one, path: byPath.get(one.path)?.path ?? one.path })),
  }
  const targetKey = JSON.stringify([target.remoteServerId ?? 'managed', target.id])
  await beginAttempt(id)
  await addInPlaceOfAbandoned({
    formatVersion: 1,
    id,
    draftId,
    revision,
    scope: submissionScope(kind, ownerId),
    target: targetKey,
    fingerprint: JSON.stringify({ content, target: targetKey, ownerId: target.id, intent, configuration }),
    state: leavesAtOnce ? 'dispatching' : 'prepared',
    content: { checkpoint, segments, intent, configuration, recoveryContent },
    assets: listDraftAssetPaths({ segments, attachments: [] }),
  }).catch((cause: unknown) => {
    endAttempt(id)
    if (cause instanceof ClientSubmissionConflictError) throw new Error(outcomeUnknownMessage(), { cause })
    failToPersist(cause)
  })
  return { id, checkpoint, segments, isTargetCurrent, leavesAtOnce }
}

/**
 * Stores a message. If another window has stored the same text and was then closed, this fails at first. In
 * that case, finds out whether the host received the earlier message, and tries again.
 */
async function addInPlaceOfAbandoned(record: ClientSubmission): Promise<void> {
  try {
    await addClientSubmission(record)
  } catch (error) {
    if (!(error instanceof ClientSubmissionConflictError)) throw error
    const earlier = (await listClientSubmissions()).filter(
      ({ draftId, revision }) => draftId === record.draftId && revision === record.revision,
    )
    const isLive = await readLiveAttempts()
    for (const one of earlier.filter((each) => !isLive(each))) {
      await deleteClientSubmission(one.id, false, one, 'prepared')
      if (mayHaveReachedHost(one) && (await findOutWhetherArrived(one)) === false)
        await setClientSubmissionState(one.id, 'failed', { isCertain: true })
    }
    await addClientSubmission(record)
  }
}

type Dispatched = Pick<PreparedSubmission, 'id' | 'isTargetCurrent' | 'leavesAtOnce'>

/**
 * Sends a stored message. If that fails, marks the stored copy as `failed`, or as `uncertain` if the host may
 * have received the message. Throws only if nothing was sent. Call `retireClientSubmission` once the host has
 * confirmed the message.
 */
export async function dispatchClientSubmission(
  { id, isTargetCurrent, leavesAtOnce }: Dispatched,
  send: () => Promise<InputOutcome>,
): Promise<InputOutcome> {
  if (!isTargetCurrent()) throw targetChangedError()
  if (!leavesAtOnce) await markClientSubmissionDispatching(id).catch(failToPersist)
  if (!isTargetCurrent()) {
    await noteFailure(id, 'failed')
    throw targetChangedError()
  }
  const outcome = await send()
  if (outcome.kind !== 'accepted')
    await noteFailure(id, outcome.kind === 'uncertain' ? 'uncertain' : 'failed')
  return outcome
}

/**
 * Stores that a message failed or may not have arrived. Ignores its own errors, because the error of the
 * message is more helpful.
 */
const noteFailure = (id: string, state: ClientSubmissionState) =>
  settleClientSubmission(id, state).catch(() => undefined)

/**
 * Deletes the stored copy of a message that the host has. Also clears the draft, unless the user has typed
 * something since, and returns whether it did.
 */
export async function retireClientSubmission(
  { id, checkpoint }: Pick<PreparedSubmission, 'id' | 'checkpoint'>,
  onDraftRemoved?: () => void,
): Promise<boolean> {
  try {
    await setClientSubmissionState(id, 'accepted')
    const isCleared = (await getComposerDraftStore()?.acknowledge(checkpoint, onDraftRemoved)) ?? false
    const record = await readClientSubmission(id)
    await deleteClientSubmission(id)
    reclaimClientDraftAssets(record?.assets ?? [])
    return isCleared
  } catch (error) {
    throw clientDraftRetirementError(error)
  } finally {
    endAttempt(id)
  }
}

/**
 * Deletes the copies that were kept of the same text, because the user has now sent it from the draft instead
 * of from the thread that couldn't be started.
 */
export async function discardEarlierAttempts({ id, scope, content }: ClientSubmission): Promise<void> {
  for (const one of await listClientSubmissions()) {
    const isSame = submissionMatchesDraftContent(one, content.checkpoint.content)
    if (one.id !== id && one.scope === scope && one.state === 'failed' && isSame)
      await discardClientSubmission(one.id)
  }
}

export async function retireAcceptedClientSubmission(
  id: string,
  onDraftRemoved?: () => void,
): Promise<boolean> {
  const record = await readClientSubmission(id)
  if (record?.state !== 'accepted') return false
  return retireClientSubmission({ id, checkpoint: record.content.checkpoint }, onDraftRemoved)
}

/**
 * Deletes the stored copy of a message, and its text from the draft. Call when the host's response was lost,
 * but the host has the message.
 */
export function removeDeliveredSubmission({ id, content }: ClientSubmission): Promise<unknown> {
  const { kind, ownerId } = content.checkpoint
  const { clearDraftContent, clearThreadDraftContent } = useAppStore.getState()
  const clear = kind === 'project' ? clearDraftContent : clearThreadDraftContent
  return retireClientSubmission({ id, checkpoint: content.checkpoint }, () => clear(ownerId))
}

export async function settleClientSubmission(
  id: string | undefined,
  state: ClientSubmissionState,
): Promise<void> {
  if (!id || !hasClientDraftDatabase()) return
  try {
    await setClientSubmissionState(id, state)
  } catch (error) {
    throw state === 'accepted' ? clientDraftRetirementError(error) : error
  } finally {
    endAttempt(id)
  }
}

/**
 * Deletes the stored copy of a message. Never throws: if that fails, the copy is offered to the user, or
 * deleted at the next start.
 */
export async function discardClientSubmission(id: string | undefined): Promise<void> {
  if (!id || !hasClientDraftDatabase()) return
  endAttempt(id)
  const record = await readClientSubmission(id).catch(() => undefined)
  if (!record || record.state === 'accepted' || isPendingLaunchSubmission(record)) return
  const isDeleted = await deleteClientSubmission(id, true, undefined, record.state).catch(() => false)
  if (isDeleted) reclaimClientDraftAssets(record.assets)
}
