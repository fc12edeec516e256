/*
 * Connects the attachments of a draft with their previews. Images open in the lightbox as one
 * list, starting at the pressed one, while a PDF opens by itself.
 */
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { openAttachmentsInLightbox } from './lightbox/openAttachmentsInLightbox.ts'
import { openPdfPreview } from './openPdfPreview.ts'
import type { HostImageUrlResolver } from './useHostImageUrlResolver.ts'

/** Returns the props of `AttachmentBar` that open an attachment when it is pressed. */
export function attachmentPreviewActions(
  attachments: readonly DraftAttachment[],
  host: HostImageUrlResolver,
  location: ProjectLocation | undefined,
) {
  // `indexOf` compares by identity, so the pressed image must be an object from this same array. A
  // copy of it would give -1.
  const images = attachments.filter(({ isImage }) => isImage)
  return {
    onPreviewImage: (image: DraftAttachment) =>
      openAttachmentsInLightbox(images, images.indexOf(image), host),
    onPreviewPdf: (file: DraftAttachment) => openPdfPreview(file, location),
  }
}
