import { useEffect, useState, useSyncExternalStore } from 'react'
import { preloadDeferredFeatures } from '../../shell/deferred/deferredFeatures.ts'
import { hasClientCapability, isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import { useAppStore } from '../app/store.ts'
import { hasAppStoreHydrated, subscribeAppStoreHydration } from './appStoreHydration.ts'
import { runAppHydration } from './runAppHydration.ts'

type Options = {
  /** Whether the agents' runtimes belong to this window. Those of side chats and threads belong to the main one. */
  runtimeOwner?: boolean
  /** Loads heavy screens ahead of time. */
  prewarmFeatures?: boolean
}

/** After that, a window without threads has time for other things. */
const LONGEST_WAIT_MS = 5000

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
    const stopWaiting = onceThreadsAreKnown(() => {
      stop = preloadDeferredFeatures(isCompactBrowserClient() ? 'compact' : 'desktop')
    })
    return () => {
      stopWaiting()
      stop?.()
    }
  }, [storeHydrated, initialLoading, prewarmFeatures])

  return { initialLoading, runtimeSnapshotsReady, storeHydrated, loadT0 }
}

/**
 * Screens that are loaded ahead would hold up the first rows, which a newly paired browser still has to read from its
 * host. Returns a way to call it off.
 */
function onceThreadsAreKnown(act: () => void): () => void {
  let frame: number | undefined
  const hasThreads = () => useAppStore.getState().threads.length > 0
  const start = () => {
    stopWaiting()
    frame = requestAnimationFrame(act)
  }
  const unsubscribe = useAppStore.subscribe(() => hasThreads() && start())
  const timer = setTimeout(start, hasThreads() ? 0 : LONGEST_WAIT_MS)
  function stopWaiting() {
    unsubscribe()
    clearTimeout(timer)
  }
  return () => {
    stopWaiting()
    if (frame !== undefined) cancelAnimationFrame(frame)
  }
}
