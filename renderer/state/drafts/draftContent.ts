import * as z from 'zod'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { flag, lazy, text } from '../../contracts/kit.ts'
import { type PromptSegment, PromptSegmentSchema } from '../../contracts/records/threads/promptSegment.ts'
import { isClientDraftAssetPath } from './clientDraftDatabase.ts'

export type DraftAttachment = {
  id: string
  /** The path on the machine that has the file, or that of a copy in the client draft database. */
  path: string
  name: string
  mimeType?: string
  isImage: boolean
  /** The selector and page URL of an element picked in the embedded browser. */
  selector?: string
  sourceUrl?: string
  /** The paired host that has the file, and the original path if `path` is a copy. */
  source?: { remoteServerId?: string; path?: string }
  /** The next two fields are only used while a composer is open, and never stored. */
  previewUrl?: string
  uploading?: boolean
}

/** Text and attachments that the user hasn't sent yet. */
export type DraftContent = { segments: PromptSegment[]; attachments: DraftAttachment[] }

export const emptyDraft: DraftContent = { segments: [], attachments: [] }

/** A draft as stored. Parsing drops the fields that are only used while a composer is open. */
export const DraftContentSchema = lazy(() =>
  z.object({
    segments: z.array(PromptSegmentSchema),
    attachments: z.array(
      z.object({
        id: text,
        path: text,
        name: text,
        isImage: flag,
        mimeType: text.optional(),
        selector: text.optional(),
        sourceUrl: text.optional(),
        source: z.object({ remoteServerId: text.optional(), path: text.optional() }).optional(),
      }),
    ),
  }),
)

export function isEmptyDraft(content: DraftContent): boolean {
  return content.segments.length === 0 && content.attachments.length === 0
}

/**
 * Returns the attachments to store. A file that is still being copied is included only if the path of its
 * copy is known.
 */
export function toPersistedAttachments(attachments: readonly DraftAttachment[]): DraftAttachment[] {
  return attachments
    .filter(({ uploading, path }) => !uploading || isClientDraftAssetPath(path))
    .map(stripAttachmentTransientFields)
}

export function stripAttachmentTransientFields(attachment: DraftAttachment): DraftAttachment {
  if (!('previewUrl' in attachment) && !('uploading' in attachment)) return attachment
  const { previewUrl: _preview, uploading: _uploading, ...lasting } = attachment
  return lasting
}

/** Lists the copies of files that a draft needs. */
export function listDraftAssetPaths({ segments, attachments }: DraftContent): string[] {
  const attached = segments.flatMap((segment) => (segment.kind === 'attachment' ? segment.path : []))
  return [...new Set([...attachments.map(({ path }) => path), ...attached])].filter(isClientDraftAssetPath)
}

/** Merges two drafts of one project or thread, or those of two projects that turned out to be the same. */
export function mergeDraftContent(kept: DraftContent, merged: DraftContent): DraftContent {
  if (kept === merged || isEmptyDraft(merged) || JSON.stringify(kept) === JSON.stringify(merged)) return kept
  if (isEmptyDraft(kept)) return merged
  const replacements = new Map(merged.attachments.map((attachment) => [attachment.id, attachment]))
  const attachments = kept.attachments.map((attachment) => replacements.get(attachment.id) ?? attachment)
  const known = new Set(kept.attachments.map(({ id }) => id))
  const blankLine: PromptSegment[] =
    kept.segments.length > 0 && merged.segments.length > 0 ? [{ kind: 'text', content: '\n\n' }] : []
  return {
    segments: [...kept.segments, ...blankLine, ...merged.segments],
    attachments: [...attachments, ...merged.attachments.filter(({ id }) => !known.has(id))],
  }
}

/**
 * Returns the text and attachments added to a draft since it was sent. Undefined if the sent text itself was
 * changed.
 */
export function draftContentAfter(sent: DraftContent, now: DraftContent): DraftContent | undefined {
  const sentIds = new Set(sent.attachments.map(({ id }) => id))
  const attachments = now.attachments.filter(({ id }) => !sentIds.has(id))
  const count = sent.segments.length
  const [last, grown] = [sent.segments[count - 1], now.segments[count - 1]]
  const isLonger = last?.kind === 'text' && grown?.kind === 'text' && grown.content.startsWith(last.content)
  const kept = isLonger ? now.segments.with(count - 1, { ...grown, content: last.content }) : now.segments
  if (!isSameData(kept.slice(0, count), sent.segments)) return undefined
  const more = isLonger ? grown.content.slice(last.content.length).trimStart() : ''
  return {
    segments: [...(more ? [{ kind: 'text' as const, content: more }] : []), ...now.segments.slice(count)],
    attachments,
  }
}
