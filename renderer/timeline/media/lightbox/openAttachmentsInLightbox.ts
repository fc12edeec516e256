/*
 * Opens the lightbox for draft attachments once all of them have been read. Client draft assets
 * become object URLs that last until this lightbox closes or another replaces it. The others get
 * an address or a resource from their host.
 */
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { getAttachmentPreviewUrl } from '../../../state/drafts/attachmentPreviews.ts'
import { isClientDraftAssetPath } from '../../../state/drafts/clientDraftDatabase.ts'
import { loadDraftAttachmentBlob } from '../../../state/drafts/draftAttachments.ts'
import type { DraftAttachment } from '../../../state/drafts/draftContent.ts'
import { createImageResource } from '../imageResource.ts'
import { resolveHostImageSource } from '../useHostImageSource.ts'
import type { HostImageUrlResolver } from '../useHostImageUrlResolver.ts'
import { getLightboxGeneration, openImageLightbox, type LightboxItem } from './lightboxStore.ts'

/** `host` serves the images that don't specify a host themselves. */
export function openAttachmentsInLightbox(
  images: readonly DraftAttachment[],
  index: number,
  host: HostImageUrlResolver = {},
): void {
  const generation = getLightboxGeneration()
  // One failed read rejects them all, and then the lightbox doesn't open.
  const reads = images.map(async (image) =>
    isClientDraftAssetPath(image.path) ? (await loadDraftAttachmentBlob(image)).blob : undefined,
  )
  ignoreFailure(
    Promise.all(reads).then((blobs) => {
      // Checked before object URLs are created, so that an opening that is no longer wanted leaves
      // none to revoke.
      if (generation !== getLightboxGeneration()) return
      const urls = blobs.map((blob) => blob && URL.createObjectURL(blob))
      const items = images.map((image, at): LightboxItem => {
        // A blob of unknown type has an empty `type`, hence `||`.
        const named = { alt: image.name, fileName: image.name, mime: blobs[at]?.type || image.mimeType }
        return { ...named, ...(urls[at] ? { src: urls[at] } : addressOf(image, host)) }
      })
      openImageLightbox(items, index, {
        onClose: () => urls.forEach((url) => url && URL.revokeObjectURL(url)),
      })
    }),
  )
}

function addressOf(
  image: DraftAttachment,
  host: HostImageUrlResolver,
): Pick<LightboxItem, 'src' | 'resource'> {
  const origin =
    image.source &&
    resolveHostImageSource({ id: 'attachment-preview', remoteServerId: image.source.remoteServerId })
  // The image's own origin takes precedence over `host`. A managed origin yields no readiness
  // here, so its image is opened by address.
  const readiness = origin ? (origin.kind === 'managed' ? undefined : origin.readiness) : host.readiness
  if (readiness && !image.previewUrl) return { src: '', resource: createImageResource(readiness, image.path) }
  return { src: getAttachmentPreviewUrl(image, origin?.localImageUrl ?? host.imageUrlForPath) }
}
