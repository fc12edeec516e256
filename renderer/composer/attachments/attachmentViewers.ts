/*
 * Builds the two press handlers that an `AttachmentBar` takes, one for images and one for PDFs.
 */
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { getAttachmentPreviewUrl } from '../../state/drafts/attachmentPreviews.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { openImageLightbox } from '../../timeline/media/lightbox/lightboxStore.ts'
import { openPdfPreview } from '../../timeline/media/openPdfPreview.ts'
import type { AttachmentBarProps } from './AttachmentBar.tsx'

/** What a press on an attachment of a composer opens. */
export function attachmentViewers(
  attachments: readonly DraftAttachment[],
  imageUrlForPath: AttachmentBarProps['imageUrlForPath'],
  location: ProjectLocation,
): Pick<AttachmentBarProps, 'onPreviewImage' | 'onPreviewPdf'> {
  // The lightbox gets all images, so its index counts images only. In a list of a PDF, image A and
  // image B, pressing B opens index 1. The pressed object must come from this same list, because
  // `indexOf` compares by identity.
  const images = attachments.filter(({ isImage }) => isImage)
  return {
    onPreviewImage: (pressed) =>
      openImageLightbox(
        images.map((image) => ({
          src: getAttachmentPreviewUrl(image, imageUrlForPath),
          alt: image.name,
          fileName: image.name,
        })),
        images.indexOf(pressed),
      ),
    onPreviewPdf({ path, source }) {
      // A draft path exists only in this browser's storage, so the path of the source is used
      // instead. Without one, the press does nothing.
      const onHost = isClientDraftAssetPath(path) ? source?.path : path
      if (onHost) openPdfPreview(onHost, location)
    },
  }
}
