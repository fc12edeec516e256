import { withQuery } from '../client/apiPath.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { toolImageRefPath } from './toolImageRefPath.ts'

/*
 * The key identifies an image within its host. A variant is another rendition of the same image, such as the
 * small one called `card` that hosts create.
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

/** Whether an image can change. Files can be overwritten, images in a conversation can't. */
export const mayImageChange = (requestPath: string): boolean => requestPath.startsWith(FILE_REQUEST)

/** Below this size, a separate request for a preview costs more than it saves. */
const SMALL_IMAGE_BYTES = 256 * 1024

/** Returns the variant to use where the image is shown small, or undefined to use the image itself. */
export function previewVariantOf({ mime, bytes }: ToolImageRef): string | undefined {
  // The preview of a GIF isn't animated, and that of an SVG is larger than the original.
  const isPhotoLike = mime !== 'image/gif' && mime !== 'image/svg+xml'
  return isPhotoLike && bytes > SMALL_IMAGE_BYTES ? 'card' : undefined
}
