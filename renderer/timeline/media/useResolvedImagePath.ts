import { useCallback, useEffect, useSyncExternalStore } from 'react'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ImagePriority } from '../../runtime/images/imageResolutionCache.ts'

/**
 * Returns the address to show for a host's file. Empty while it is loading, and `fallback` if there is
 * nothing to load.
 */
export function useResolvedImagePath(
  path: string | undefined,
  readiness: ImageReadiness | undefined,
  fallback = '',
  priority: ImagePriority = 'foreground',
  variant?: string,
  readRank?: () => number | undefined,
): string {
  const subscribe = useCallback(
    (listener: () => void) =>
      path && readiness ? readiness.subscribePath(path, listener, priority, variant) : () => undefined,
    [path, readiness, priority, variant],
  )
  const url = useSyncExternalStore(subscribe, () =>
    path && readiness ? readiness.resolvePath(path, variant) : fallback,
  )
  // After every render, request the picture if it isn't loaded. It may have been dropped from the cache, or
  // its row may have moved, which changes the order of the requests.
  useEffect(() => {
    if (path && !url) readiness?.requestPath(path, priority, variant, readRank?.())
  })
  return url
}
