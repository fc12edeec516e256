import { parseJson } from '../../contracts/helpers/parseJson.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import type { DraftOwnerKind } from '../../state/app/env.ts'
import {
  type DraftContent,
  DraftContentSchema,
  toPersistedAttachments,
} from '../../state/drafts/draftContent.ts'
import type { DraftCheckpoint } from '../../state/drafts/draftRecord.ts'

export type ClientSubmissionState =
  | 'prepared'
  | 'dispatching'
  | 'staged'
  | 'accepted'
  | 'uncertain'
  | 'failed'
export type SubmissionIntent = 'launch' | 'experiment' | 'send' | 'steer' | 'queue' | 'side-chat'

/**
 * A message that is stored until its host has accepted it, or a draft that is kept so that the user can
 * restore it.
 */
export type ClientSubmission = {
  formatVersion: number
  id: string
  draftId: string
  revision: number
  /** Identifies the thread or project whose composer offers the text, if it wasn't sent. */
  scope: string
  /**
   * JSON that identifies a host and a thread or project there, or "local-checkpoint" for a draft that was
   * never sent.
   */
  target: string
  fingerprint: string
  state: ClientSubmissionState
  content: {
    checkpoint: DraftCheckpoint
    recoveryContent?: DraftContent
    segments?: PromptSegment[]
    intent?: SubmissionIntent
    configuration?: unknown
  }
  /** Paths of the message's files in this browser. They are kept until the host has accepted the message. */
  assets: string[]
}

export const submissionScope = (kind: DraftOwnerKind, ownerId: string) => JSON.stringify([kind, ownerId])

/** The message's id on its host. Any window can use it to ask whether the host has the message. */
export const submissionMessageId = (submissionId: string) => `user-${submissionId}`

export const isLocalCheckpoint = ({ target }: ClientSubmission) => target === 'local-checkpoint'

/**
 * Returns where the message was sent, or undefined for a draft that was never sent. Without `remoteServerId`,
 * that is this machine's own host.
 */
export function submissionTarget({ target }: ClientSubmission) {
  const [server, ownerId] = (parseJson(target) ?? []) as unknown[]
  if (typeof server !== 'string' || typeof ownerId !== 'string') return undefined
  return { ownerId, ...(server !== 'managed' && { remoteServerId: server }) }
}

/**
 * Returns the id of the thread that a first message creates. It is computed from the message's id, because
 * after a reload the thread isn't in any list until its host reports it.
 */
export function launchedThreadId(record: ClientSubmission): string {
  const { remoteServerId } = submissionTarget(record) ?? {}
  return remoteServerId ? remoteThreadId(remoteServerId, record.id) : record.id
}

export const mayHaveReachedHost = ({ state }: ClientSubmission) =>
  state === 'uncertain' || state === 'dispatching'

/** Whether a host may have created a thread from this message. Only the user may delete such a message. */
export const isPendingLaunchSubmission = (record: ClientSubmission) =>
  mayHaveReachedHost(record) && record.content.intent === 'launch'

/** Whether the draft already contains everything that could be restored from the stored message. */
export function submissionMatchesDraftContent(
  { content }: ClientSubmission,
  draft: DraftContent | null | undefined,
): boolean {
  const text = draft && storedText({ ...draft, attachments: toPersistedAttachments(draft.attachments) })
  return (
    Boolean(text) && [content.recoveryContent, content.checkpoint.content].map(storedText).includes(text!)
  )
}

const storedText = (draft: unknown): string | undefined =>
  JSON.stringify(DraftContentSchema.safeParse(draft).data)

export function clientSubmissionRecoveryContent({ content }: ClientSubmission): DraftContent {
  return DraftContentSchema.parse(content.recoveryContent ?? content.checkpoint.content)
}
