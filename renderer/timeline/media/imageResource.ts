import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { imageKeyForLocalPath, imageKeyForRef, previewVariantOf } from '../../runtime/images/imageKeys.ts'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ImagePriority } from '../../runtime/images/imageResolutionCache.ts'
import type { ToolImageRef } from '../../contracts/images/refs.ts'

/**
 * An image in one size, which a host has to send first. `getSnapshot` returns an empty address until then.
 */
export type ImageVariant = {
  getSnapshot: () => string
  subscribe: (listener: () => void, priority?: ImagePriority) => () => void
  request: (priority?: ImagePriority, rank?: number) => void
}

/** `preview` is the image itself if it has no smaller version. */
export type ImageResource = ImageVariant & { key: string; preview: ImageVariant }

const WAIT_LIMIT_MS = 10_000

/** `image` is a path on the host, or refers to an image inside an item. */
export function createImageResource(readiness: ImageReadiness, image: string | ToolImageRef): ImageResource {
  const isPath = typeof image === 'string'
  const inSize = (variant?: string): ImageVariant => ({
    getSnapshot: () =>
      isPath ? readiness.resolvePath(image, variant) : readiness.resolveRef(image, variant),
    subscribe: (listener, priority = 'focus') =>
      isPath
        ? readiness.subscribePath(image, listener, priority, variant)
        : readiness.subscribeRef(image, listener, priority, variant),
    request: (priority = 'focus', rank) =>
      isPath
        ? readiness.requestPath(image, priority, variant, rank)
        : readiness.requestRef(image, priority, variant, rank),
  })
  return {
    ...inSize(),
    key: isPath ? imageKeyForLocalPath(image) : imageKeyForRef(image),
    preview: inSize(isPath ? 'card' : previewVariantOf(image)),
  }
}

/** Returns the address of an image. It is empty until the image has loaded, which this hook requests. */
export function useImageVariantUrl(
  image: ImageVariant | undefined,
  priority: ImagePriority,
  readRank?: () => number | undefined,
): string {
  const read = () => image?.getSnapshot() ?? ''
  const subscribe = useCallback(
    (listener: () => void) =>
      image?.subscribe(() => {
        listener()
        // The image may be requested again now after a failure. That doesn't change its empty address, so this
        // component doesn't render.
        if (!image.getSnapshot()) image.request(priority)
      }, priority) ?? (() => undefined),
    [image, priority],
  )
  const url = useSyncExternalStore(subscribe, read, read)
  // After every render, request the image if it isn't loaded. It may have been dropped from the cache, or its
  // row may have moved, which changes the order of the requests.
  useEffect(() => {
    if (!url) image?.request(priority, readRank?.())
  })
  return url
}

/** Resolves to an empty string if the image doesn't arrive. */
export function waitForImage(image: ImageVariant): Promise<string> {
  const known = image.getSnapshot()
  if (known) return Promise.resolve(known)
  return new Promise((resolve) => {
    const timer = setTimeout(settle, WAIT_LIMIT_MS)
    const unsubscribe = image.subscribe(() => image.getSnapshot() && settle())
    function settle(): void {
      clearTimeout(timer)
      resolve(image.getSnapshot())
      unsubscribe()
    }
    image.request()
  })
}
