import { AttachmentBar } from '../../../composer/attachments/AttachmentBar.tsx'
import type { DraftAttachment } from '../../../state/drafts/draftContent.ts'

export function MessageAttachments({ attachments }: { threadId: string; attachments: DraftAttachment[] }) {
  return <AttachmentBar attachments={attachments} layout="flush" imagesAsPreview />
}
