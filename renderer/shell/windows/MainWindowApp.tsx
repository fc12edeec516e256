import { useEffect, useState } from 'react'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { DeferredDraftViewHost, DeferredThreadPaneContainer } from '../deferred/deferredFeatures.ts'
import { useAppStore } from '../../state/app/store.ts'
import { AppProvider } from '../../frame/provider/AppProvider.tsx'
import { t } from '../../frame/text/t.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { syncThreadWindows } from '../../state/hydration/syncThreadWindows.ts'
import { useAppHydration } from '../../state/hydration/useAppHydration.ts'
import { ImageLightboxHost } from '../../timeline/media/ImageLightboxHost.tsx'
import { MainLayout } from '../layout/MainLayout.tsx'
import { MessageActionSheet } from '../phone/MessageActionSheet.tsx'
import { applyAppUpdateStatus } from '../update/applyAppUpdateStatus.ts'
import { StartupStalledScreen } from '../update/StartupStalledScreen.tsx'
import { wireMainWindow } from './wiring.ts'

const STALL_MS = 20_000

/** The root component of the main window and of a browser's page. */
export function MainWindowApp() {
  // Must run before the stores are loaded. Loading them updates the state of agents only for threads that are
  // open in some window, so the app must know by then which threads have a window of their own.
  useEffect(syncThreadWindows, [])
  useEffect(() => readBridge()?.onUpdateStatus?.((status) => applyAppUpdateStatus(status)), [])
  const { initialLoading, runtimeSnapshotsReady, storeHydrated } = useAppHydration()
  useEffect(() => (storeHydrated ? preloadRestoredView() : undefined), [storeHydrated])
  useEffect(() => (initialLoading ? undefined : wireMainWindow()), [initialLoading])
  return (
    <AppProvider contentReady={!initialLoading}>
      {initialLoading ? (
        <Loading />
      ) : (
        <>
          <MainLayout storeHydrated={storeHydrated} runtimeSnapshotsReady={runtimeSnapshotsReady} />
          <ImageLightboxHost />
          <MessageActionSheet />
        </>
      )}
    </AppProvider>
  )
}

/**
 * Loads the code of the view that was open last while the window starts, so that the view appears together
 * with the sidebar.
 */
function preloadRestoredView(): void {
  const { kind } = useAppStore.getState().view
  if (kind === 'thread') void DeferredThreadPaneContainer.preload()
  if (kind === 'draft') void DeferredDraftViewHost.preload()
}

function Loading() {
  const [isStalled, setIsStalled] = useState(false)
  useEffect(() => {
    if (isStalled) return
    const timer = setTimeout(() => setIsStalled(true), STALL_MS)
    return () => clearTimeout(timer)
  }, [isStalled])
  if (isStalled) return <StartupStalledScreen onKeepWaiting={() => setIsStalled(false)} />
  return (
    <div
      role="status"
      className="appears-late flex h-full flex-col items-center justify-center gap-3 text-muted"
    >
      <PixelLoader size="lg" />
      <p>{t('Loading…')}</p>
    </div>
  )
}
