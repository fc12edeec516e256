import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import * as z from 'zod'
import { count, lazy, text } from '../../contracts/kit.ts'
import { DraftSelectionSchema } from '../../contracts/records/threads/threadConfig.ts'
import type { DraftOwnerKind } from '../app/env.ts'
import { type DraftContent, DraftContentSchema, listDraftAssetPaths } from './draftContent.ts'
import type { FailedLocalCheckpoint } from './clientDraftDatabase.ts'

/** Identifies one state of a draft, so that a send removes exactly what it sent. */
export type DraftIdentity = { draftId: string; revision: number }

/** A draft as stored in this browser. */
export const ComposerDraftRecordSchema = lazy(() =>
  z.object({
    formatVersion: z.literal(2),
    draftId: text,
    /** Incremented with every change. */
    revision: count,
    /**
     * The revision that last changed the text, if later revisions changed only the selected agent and model.
     */
    contentRevision: count.optional(),
    content: DraftContentSchema,
    /** Agent and model chosen for the draft. */
    selection: DraftSelectionSchema.optional(),
    /** Fingerprint of the text in the former format, if the draft was migrated from there. */
    legacyFingerprint: text.optional(),
  }),
)
export type ComposerDraftRecord = z.infer<typeof ComposerDraftRecordSchema>

/** A draft at the moment when it is sent. */
export type DraftCheckpoint = ComposerDraftRecord & { kind: DraftOwnerKind; ownerId: string }

export const RECORD_PREFIX = 'quorvane-composer-draft-v2:'

export function draftRecordName(kind: DraftOwnerKind, ownerId: string): string {
  return RECORD_PREFIX + JSON.stringify([kind, ownerId])
}

/**
 * Parses the project or thread of a draft from its storage key without the prefix. Returns null for keys in
 * another format.
 */
export function parseDraftOwner(pair: string): { kind: DraftOwnerKind; ownerId: string } | null {
  const [kind, ownerId] = (parseJson(pair) ?? []) as unknown[]
  return (kind === 'project' || kind === 'thread') && typeof ownerId === 'string' ? { kind, ownerId } : null
}

/** Returns null for text that this version can't read. Such text must never be overwritten. */
export function parseDraftRecord(stored: string | null): ComposerDraftRecord | null {
  return stored === null ? null : (ComposerDraftRecordSchema.safeParse(parseJson(stored)).data ?? null)
}

export function draftRecordText(record: ComposerDraftRecord | null): string | null {
  return record && JSON.stringify(record)
}

export function isSameDraft(content: DraftContent, other: DraftContent): boolean {
  return isSameData(content, other)
}

/** Whether a draft still has the text that was sent. */
export function holdsTextOf(record: ComposerDraftRecord, { draftId, revision }: DraftIdentity): boolean {
  const { contentRevision = record.revision } = record
  return record.draftId === draftId && revision >= contentRevision && revision <= record.revision
}

/** Returns the copy to keep of a draft that couldn't be written, so that the user can restore it. */
export function failedCheckpoint(
  id: string,
  name: string,
  record: ComposerDraftRecord,
): FailedLocalCheckpoint | null {
  const scope = name.slice(RECORD_PREFIX.length)
  const owner = parseDraftOwner(scope)
  if (!owner) return null
  const { draftId, revision, content } = record
  return {
    formatVersion: 1,
    id,
    draftId,
    revision,
    scope,
    target: 'local-checkpoint',
    fingerprint: JSON.stringify(content),
    state: 'failed',
    content: { checkpoint: { ...record, ...owner }, recoveryContent: content },
    assets: listDraftAssetPaths(content),
  }
}
