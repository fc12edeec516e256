import * as z from 'zod'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { flag, lazy, text } from '../../contracts/kit.ts'
import { type PromptSegment, PromptSegmentSchema } from '../../contracts/records/threads/promptSegment.ts'
import { isClientDraftAssetPath } from './clientDraftDatabase.ts'

export type DraftAttachment = {
  id: string
  /** On the draft's machine, or the path of a copy in the client draft database. */
  path: string
  name: string
  mimeType?: string
  isImage: boolean
  /** For an element picked in the embedded browser, with the address of its page. */
  selector?: string
  sourceUrl?: string
  /** The paired host that holds the file, and the file's own path when `path` is a copy. */
  source?: { remoteServerId?: string; path?: string }
  /** Never stored. */
  previewUrl?: string
  uploading?: boolean
}

/** What somebody typed and attached but did not send. */
export type DraftContent = { segments: PromptSegment[]; attachments: DraftAttachment[] }

export const emptyDraft: DraftContent = { segments: [], attachments: [] }

/** A draft as it is stored. What lives only while a composer is open gets lost here. */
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

/** Attachments to store: a file that is still being copied has no place yet unless the copy's path is known. */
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

/** The copies of files that a draft needs. */
export function listDraftAssetPaths({ segments, attachments }: DraftContent): string[] {
  const attached = segments.flatMap((segment) => (segment.kind === 'attachment' ? segment.path : []))
  return [...new Set([...attachments.map(({ path }) => path), ...attached])].filter(isClientDraftAssetPath)
}

/** Joins two drafts of one owner, or those of two owners that turned out to be one. */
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

/** What was written behind a text, and attached to it, since it was sent. None when the text itself was changed. */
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
