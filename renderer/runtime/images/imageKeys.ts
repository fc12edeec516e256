import { withQuery } from '../client/apiPath.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { toolImageRefPath } from './toolImageRefPath.ts'

/*
 * The key of an image tells it apart from every other image of the same host. A variant is another rendition of it;
 * hosts make a small one called `card`.
 */

export function imageKeyForRef({ threadId, itemId, path }: ToolImageRef, variant?: string): string {
  return JSON.stringify(['ref', threadId, itemId, path, variant])
}

export function imageKeyForLocalPath(path: string, variant?: string): string {
  return JSON.stringify(['path', path, variant])
}

export function imageRefRequestPath(ref: ToolImageRef, variant?: string): string {
  const path = toolImageRefPath(ref)
  return variant ? `${path}&${new URLSearchParams({ variant })}` : path
}

const FILE_REQUEST = '/api/files/image'

export function localImageRequestPath(path: string, variant?: string): string {
  return withQuery(FILE_REQUEST, { path, variant })
}

/** A file may be written again, while what a conversation holds stays. */
export const mayImageChange = (requestPath: string): boolean => requestPath.startsWith(FILE_REQUEST)

/** Below this size a second request costs more than it spares. */
const SMALL_IMAGE_BYTES = 256 * 1024

/** The rendition for places where the image is shown small; none where the image itself does. */
export function previewVariantOf({ mime, bytes }: ToolImageRef): string | undefined {
  // A small rendition of an animation stands still, and one of a drawing is larger than the drawing.
  const isPhotoLike = mime !== 'image/gif' && mime !== 'image/svg+xml'
  return isPhotoLike && bytes > SMALL_IMAGE_BYTES ? 'card' : undefined
}
