import { type PromptSegment, PromptSegmentSchema } from '../../../contracts/records/threads/promptSegment.ts'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { segmentsToPromptText } from '../../../runtime/values/segments.ts'
import { attachmentName } from '../../../state/drafts/draftAttachments.ts'

/** Its text alone, where it has no segments or such as this client can't read. */
export function followUpSegments({ prompt, segments }: FollowUp): PromptSegment[] {
  const read = PromptSegmentSchema.array().safeParse(segments).data
  return read?.length ? read : [{ kind: 'text', content: prompt }]
}

/** In one row, the line that a comment is about would leave no room for the comment. */
export const withoutQuote = (segment: PromptSegment): PromptSegment =>
  segment.kind === 'diff_comment' ? { ...segment, lineText: undefined } : segment

/** A message of nothing but files goes by their names. */
export function followUpText(followUp: FollowUp): string {
  const segments = followUpSegments(followUp)
  const files = segments.flatMap((segment) =>
    segment.kind === 'attachment' ? attachmentName(segment.path) : [],
  )
  return segmentsToPromptText(segments.map(withoutQuote)) || files.join(', ')
}

/** Before which item one lands that is moved to `index`: null for the end, nothing when it stays. */
export function queuePlaceAt(ids: readonly string[], id: string, index: number): string | null | undefined {
  const from = ids.indexOf(id)
  if (from < 0 || from === index || index < 0 || index >= ids.length) return undefined
  return ids.filter((other) => other !== id)[index] ?? null
}
