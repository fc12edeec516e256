import { AttachmentBar } from '../../../composer/attachments/AttachmentBar.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import type { DraftAttachment } from '../../../state/drafts/draftContent.ts'
import { threadsById } from '../../../state/selectors/records.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { attachmentPreviewActions } from '../../media/attachmentPreviewActions.ts'
import { useHostImageUrlResolver } from '../../media/useHostImageUrlResolver.ts'

export function MessageAttachments({
  threadId,
  attachments,
}: {
  threadId: string
  attachments: DraftAttachment[]
}) {
  const hostId = useAppStore((state) => threadsById(state.threads).get(threadId)?.remoteServerId)
  const { imageUrlForPath, readiness } = useHostImageUrlResolver(hostId)
  const location = useItemMarkdownContext()?.mediaLocation
  return (
    <AttachmentBar
      attachments={attachments}
      layout="flush"
      imagesAsPreview
      imageUrlForPath={imageUrlForPath}
      remoteImageReadiness={readiness}
      {...attachmentPreviewActions(attachments, { imageUrlForPath, readiness }, location)}
    />
  )
}
