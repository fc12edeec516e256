/*
 * Shows the attachments of a sent message and, below them, how far their upload has come. The
 * thread's record gives the host, the host gives a resolver for image addresses, and both the bar
 * and the preview actions use that same resolver. Images are opened among those of the whole
 * thread where possible, PDFs directly through the preview actions.
 */
import { useShallow } from 'zustand/react/shallow'
import { AttachmentBar } from '../../../composer/attachments/AttachmentBar.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import { localFileUrl } from '../../../runtime/values/fileUrls.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { DraftAttachment } from '../../../state/drafts/draftContent.ts'
import { threadsById } from '../../../state/selectors/records.ts'
import { useUploadShares } from '../../../threads/submissions/uploadShares.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { attachmentPreviewActions } from '../../media/attachmentPreviewActions.ts'
import { hostImage } from '../../media/collection/collectThreadMedia.ts'
import { openImageInThread } from '../../media/collection/threadMedia.ts'
import { useHostImageUrlResolver } from '../../media/useHostImageUrlResolver.ts'

export function MessageAttachments({
  threadId,
  attachments,
}: {
  threadId: string
  attachments: DraftAttachment[]
}) {
  // Undefined if the thread isn't in the store or has no remote server.
  const hostId = useAppStore((state) => threadsById(state.threads).get(threadId)?.remoteServerId)
  const { imageUrlForPath, readiness } = useHostImageUrlResolver(hostId)
  // The empty object lets the code below read `mediaLocation` and pass on a context even where no
  // provider surrounds the message.
  const context = useItemMarkdownContext() ?? {}
  const { onPreviewImage, onPreviewPdf } = attachmentPreviewActions(
    attachments,
    { imageUrlForPath, readiness },
    context.mediaLocation,
  )
  function openImage(image: DraftAttachment): void {
    // An image that is still being sent isn't among the thread's images yet, so it is opened with those of
    // this message.
    openImageInThread(hostImage(localFileUrl(image.path), context), threadId, () => onPreviewImage(image))
  }
  return (
    <>
      <AttachmentBar
        attachments={attachments}
        layout="flush"
        imagesAsPreview
        imageUrlForPath={imageUrlForPath}
        remoteImageReadiness={readiness}
        onPreviewImage={openImage}
        onPreviewPdf={onPreviewPdf}
      />
      <UploadNote paths={attachments.map(({ path }) => path)} />
    </>
  )
}

/**
 * Shows the upload progress of attached files. A single number is enough, because they are sent one after
 * another.
 */
function UploadNote({ paths }: { paths: readonly string[] }) {
  // The selector builds a new array on each call. `useShallow` compares the entries instead of the
  // array itself, without which every change to the store would look like a change here. Paths
  // without a share are dropped, so `share` belongs to the first attachment that has one.
  const [share] = useUploadShares(useShallow((shares) => paths.flatMap((path) => shares[path] ?? [])))
  // Compares with undefined because a share of 0 is a valid start and must show as 0%.
  if (share === undefined) return null
  // The share is a fraction: 0.42 becomes "42%" in English, and other locales place the sign their
  // own way.
  const percent = share.toLocaleString(i18n.locale, { style: 'percent' })
  return (
    <p className="text-chat-meta text-muted tabular-nums">{t('Sending the file… {percent}', { percent })}</p>
  )
}
