import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { trimAroundQuotes } from '../../../runtime/values/segments.ts'
import { readRequestDraft } from '../../requests/formKit/useRequestDraft.ts'
import { followUpSegments } from './followUpContent.ts'

/** A message that is being edited: as it was queued, and its current text. */
export type QueueEdit = { copy?: FollowUp; segments: PromptSegment[] }
export const NO_EDIT: QueueEdit = { segments: [] }
/** The key under which the draft of an edited message is stored. A thread has at most one. */
export const EDIT_DRAFT = 'queue'

/** Returns the edited text of a queued message that isn't saved yet. Empty if the user has changed nothing. */
export function unsavedQueueEdit(threadId: string): PromptSegment[] {
  const { copy, segments } = (readRequestDraft(threadId, EDIT_DRAFT) ?? NO_EDIT) as QueueEdit
  return copy && isChanged(copy, segments) ? segments : []
}

export const isChanged = (copy: FollowUp, segments: PromptSegment[]): boolean =>
  !isSameData(segments, segmentsToEdit(copy))

export const segmentsToEdit = (item: FollowUp): PromptSegment[] => trimAroundQuotes(followUpSegments(item))
