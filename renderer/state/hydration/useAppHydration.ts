import { useEffect, useState, useSyncExternalStore } from 'react'
import { preloadDeferredFeatures } from '../../frame/deferred/deferredFeatures.ts'
import { hasClientCapability, isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import { hasAppStoreHydrated, subscribeAppStoreHydration } from './appStoreHydration.ts'
import { runAppHydration } from './runAppHydration.ts'

type Options = {
  /** Whether the agents' runtimes belong to this window. Those of side chats and threads belong to the main one. */
  runtimeOwner?: boolean
  /** Loads heavy screens ahead of time. */
  prewarmFeatures?: boolean
}

/** For the root of a window: brings its stores in line with the host, and tells how far that is. */
export function useAppHydration({
  runtimeOwner = !hasDesktopPreload() || hasClientCapability('localBackend'),
  prewarmFeatures = true,
}: Options = {}) {
  const storeHydrated = useSyncExternalStore(subscribeAppStoreHydration, hasAppStoreHydrated)
  const [initialLoading, setInitialLoading] = useState(true)
  const [runtimeSnapshotsReady, setRuntimeSnapshotsReady] = useState(false)
  const [loadT0] = useState(() => performance.now())

  useEffect(() => {
    if (!storeHydrated) return
    const undo = runAppHydration(runtimeOwner, {
      onLoaded: () => setInitialLoading(false),
      onSnapshotsReady: () => setRuntimeSnapshotsReady(true),
    })
    return () => {
      undo()
      setRuntimeSnapshotsReady(false)
    }
  }, [storeHydrated, runtimeOwner])

  useEffect(() => {
    if (!storeHydrated || initialLoading || !prewarmFeatures) return
    let stop: (() => void) | undefined
    const frame = requestAnimationFrame(() => {
      stop = preloadDeferredFeatures(isCompactBrowserClient() ? 'compact' : 'desktop')
    })
    return () => {
      cancelAnimationFrame(frame)
      stop?.()
    }
  }, [storeHydrated, initialLoading, prewarmFeatures])

  return { initialLoading, runtimeSnapshotsReady, storeHydrated, loadT0 }
}
