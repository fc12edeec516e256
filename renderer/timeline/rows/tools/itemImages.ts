import {
  toolItemDisplayImages,
  type DisplayImage,
} from '../../../state/conversation/projection/displayImages.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import type { ItemImageContext } from '../../ItemMarkdownContext.ts'

/**
 * Returns the images in the result of a tool call, without those that the user has attached. Returns none if
 * the call has failed.
 */
export function itemImages(
  { payload }: RuntimeItem,
  { remoteImageReadiness: readiness, remoteImageRefUrl }: ItemImageContext,
  userAttachmentPaths: ReadonlySet<string>,
): DisplayImage[] {
  if (payload.status === 'error') return []
  const options = { userAttachmentPaths, pendingAsPlaceholder: readiness !== undefined }
  return toolItemDisplayImages(
    payload,
    readiness ? (ref) => readiness.resolveRef(ref) : remoteImageRefUrl,
    options,
  ).filter((image) => image !== null)
}
