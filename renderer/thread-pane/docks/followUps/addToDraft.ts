import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { pathBasename } from '../../../frame/util/paths.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  type DraftAttachment,
  type DraftContent,
  emptyDraft,
  mergeDraftContent,
} from '../../../state/drafts/draftContent.ts'

/** Adds a message, including its files, to the end of the thread's draft. */
export function addToDraft(threadId: string, message: readonly PromptSegment[]): void {
  const { threadDraftContents, saveThreadDraftContent } = useAppStore.getState()
  const draft = threadDraftContents[threadId] ?? emptyDraft
  // Save a new object, so that the composer notices the change.
  saveThreadDraftContent(threadId, { ...mergeDraftContent(draft, toDraftContent(message)) })
}

export function toDraftContent(message: readonly PromptSegment[]): DraftContent {
  const attachments = message.flatMap((segment): DraftAttachment[] => {
    if (segment.kind !== 'attachment') return []
    const { path, mimeType } = segment
    const isImage = mimeType?.startsWith('image/') ?? false
    return [
      { id: crypto.randomUUID(), path, name: pathBasename(path), isImage, ...(mimeType && { mimeType }) },
    ]
  })
  return { segments: message.filter(({ kind }) => kind !== 'attachment'), attachments }
}
