import { withQuery } from '../client/apiPath.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { toolImageRefPath } from './toolImageRefPath.ts'

/*
 * An image's key identifies it within its host. A variant is another rendition of the same image, such as the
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

/** Returns which smaller variant to load for a small preview, or undefined to load the image itself. */
export function previewVariantOf({ mime, bytes }: ToolImageRef): string | undefined {
  // Show the image itself for a GIF, whose preview isn't animated, and for an SVG, whose preview is larger.
  const isPhotoLike = mime !== 'image/gif' && mime !== 'image/svg+xml'
  return isPhotoLike && bytes > SMALL_IMAGE_BYTES ? 'card' : undefined
}
