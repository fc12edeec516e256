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

/** One attempt to send something, kept until its host has accepted it; or a draft that could not be written. */
export type ClientSubmission = {
  formatVersion: number
  id: string
  draftId: string
  revision: number
  /** See `submissionScope`. */
  scope: string
  /** JSON text that names a host and what is there, or "local-checkpoint". */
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
  /** Copies of files, which stay for as long as this record is not accepted. */
  assets: string[]
}

export const submissionScope = (kind: DraftOwnerKind, ownerId: string) => JSON.stringify([kind, ownerId])

/** By this, a host that has the message can be asked for it, also when the window that sent it is gone. */
export const submissionMessageId = (submissionId: string) => `user-${submissionId}`

export const isLocalCheckpoint = ({ target }: ClientSubmission) => target === 'local-checkpoint'

/** Nothing for a record that was sent nowhere. Without a server it is this machine's own host. */
export function submissionTarget({ target }: ClientSubmission) {
  const [server, ownerId] = (parseJson(target) ?? []) as unknown[]
  if (typeof server !== 'string' || typeof ownerId !== 'string') return undefined
  return { ownerId, ...(server !== 'managed' && { remoteServerId: server }) }
}

/** Of the thread that a launch begins. After a reload no list has it until its host does. */
export function launchedThreadId(record: ClientSubmission): string {
  const { remoteServerId } = submissionTarget(record) ?? {}
  return remoteServerId ? remoteThreadId(remoteServerId, record.id) : record.id
}

export const mayHaveReachedHost = ({ state }: ClientSubmission) =>
  state === 'uncertain' || state === 'dispatching'

/** A host may have started the thread: only the user throws such a record away. */
export const isPendingLaunchSubmission = (record: ClientSubmission) =>
  mayHaveReachedHost(record) && record.content.intent === 'launch'

/** Whether restoring the record would bring nothing that the draft doesn't have. */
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
