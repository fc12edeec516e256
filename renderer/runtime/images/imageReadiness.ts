import type { ImageBytes } from '../client/files.ts'
import { imageKeyForLocalPath, imageKeyForRef } from './imageKeys.ts'
import type { ImagePriority, ImageResolutionCache } from './imageResolutionCache.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'

/**
 * Provides the images of one host to views, independent of where they are cached. URLs are empty until the
 * image is loaded.
 */
export interface ImageReadiness {
  resolveRef(ref: ToolImageRef, variant?: string): string
  subscribeRef(
    ref: ToolImageRef,
    listener: () => void,
    priority?: ImagePriority,
    variant?: string,
  ): () => void
  requestRef(ref: ToolImageRef, priority?: ImagePriority, variant?: string, rank?: number): void
  resolvePath(path: string, variant?: string): string
  subscribePath(path: string, listener: () => void, priority?: ImagePriority, variant?: string): () => void
  requestPath(path: string, priority?: ImagePriority, variant?: string, rank?: number): void
  /** Shows an image that this window has just uploaded to `path`, until the file is read again. */
  admitPath(path: string, upload: ImageBytes, variant?: string): Promise<void>
}

export function createImageReadiness(cache: ImageResolutionCache): ImageReadiness {
  return {
    resolveRef: (ref, variant) => cache.resolutionForImageKey(imageKeyForRef(ref, variant)).url,
    subscribeRef: (ref, listener, priority, variant) =>
      cache.subscribeImageKey(imageKeyForRef(ref, variant), listener, priority),
    requestRef: (...request) => void cache.imageRefResolution(...request),
    resolvePath: (path, variant) => cache.resolutionForImageKey(imageKeyForLocalPath(path, variant)).url,
    subscribePath: (path, listener, priority, variant) =>
      cache.subscribeImageKey(imageKeyForLocalPath(path, variant), listener, priority),
    requestPath: (...request) => void cache.localImageResolution(...request),
    admitPath: (...upload) => cache.admitUploadedLocalImage(...upload),
  }
}
