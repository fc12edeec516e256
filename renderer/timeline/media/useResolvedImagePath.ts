import { useCallback, useEffect, useSyncExternalStore } from 'react'
import type { ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import type { ImagePriority } from '../../runtime/images/imageResolutionCache.ts'

/** The address to show for a host's file: empty while it is being fetched, `fallback` where nothing has to be. */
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
  // After every render: a picture may have been dropped from the cache, or its row have moved.
  useEffect(() => {
    if (path && !url) readiness?.requestPath(path, priority, variant, readRank?.())
  })
  return url
}
