import { type PromptSegment, PromptSegmentSchema } from '../../../contracts/records/threads/promptSegment.ts'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { segmentsToPromptText } from '../../../runtime/values/segments.ts'
import { attachmentName } from '../../../state/drafts/draftAttachments.ts'

/** Falls back to the text of the prompt if there are no segments, or if this client can't read them. */
export function followUpSegments({ prompt, segments }: FollowUp): PromptSegment[] {
  const read = PromptSegmentSchema.array().safeParse(segments).data
  return read?.length ? read : [{ kind: 'text', content: prompt }]
}

/**
 * Removes the quoted line of code from a review comment, because it would leave no room for the comment in a
 * single row.
 */
export const withoutQuote = (segment: PromptSegment): PromptSegment =>
  segment.kind === 'diff_comment' ? { ...segment, lineText: undefined } : segment

/**
 * Returns the text that represents a message in a list. If the message only has files, returns their names.
 */
export function followUpText(followUp: FollowUp): string {
  const segments = followUpSegments(followUp)
  const files = segments.flatMap((segment) =>
    segment.kind === 'attachment' ? attachmentName(segment.path) : [],
  )
  return segmentsToPromptText(segments.map(withoutQuote)) || files.join(', ')
}

/**
 * The id of the item that will follow `id` when it is moved to `index`. Null for the end,
 * undefined if it doesn't move.
 */
export function queuePlaceAt(ids: readonly string[], id: string, index: number): string | null | undefined {
  const from = ids.indexOf(id)
  if (from < 0 || from === index || index < 0 || index >= ids.length) return undefined
  return ids.filter((other) => other !== id)[index] ?? null
}
