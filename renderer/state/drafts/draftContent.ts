import type { PromptSegment } from '../../contracts/records/promptSegment.ts'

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

export function isEmptyDraft(content: DraftContent): boolean {
  return content.segments.length === 0 && content.attachments.length === 0
}

/** Joins the drafts of two owners that turned out to be one. */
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
