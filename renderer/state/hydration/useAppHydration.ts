import { useEffect, useState, useSyncExternalStore } from 'react'
import { preloadDeferredFeatures } from '../../shell/deferred/deferredFeatures.ts'
import { hasClientCapability, isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import { useAppStore } from '../app/store.ts'
import { hasAppStoreHydrated, subscribeAppStoreHydration } from './appStoreHydration.ts'
import { runAppHydration } from './runAppHydration.ts'

type Options = {
  /**
   * Whether this window manages the running agents. False for windows that show only a side chat or a single
   * thread, because the main window manages their agents.
   */
  runtimeOwner?: boolean
  /** Whether to load heavy screens ahead of time. */
  prewarmFeatures?: boolean
}

/** Screens are preloaded after the first threads are shown, or after this time if there are none. */
const LONGEST_WAIT_MS = 5000

/**
 * For the root component of a window: updates the window's stores from the host, and returns the progress.
 */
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
 * Runs `act` when the first threads are loaded. A newly paired browser still has to read them from its host,
 * and preloading screens would delay the first rows. Returns a function that cancels this.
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
