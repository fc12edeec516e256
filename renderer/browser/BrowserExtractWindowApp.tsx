import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { AppProvider } from '../frame/provider/AppProvider.tsx'
import { useWindowSurfaceTracking } from '../shell/analytics/useProductViewTracking.ts'
import { useKeybindingDispatcher } from '../shell/keys/useKeybindingDispatcher.ts'
import { BrowserPanel } from './panel/BrowserPanel.tsx'
import { useBrowserSync } from './useBrowserSync.ts'

/** The root component of the browser's separate window. */
export function BrowserExtractWindowApp() {
  useBrowserSync()
  useKeybindingDispatcher()
  // Don't report usage before the settings have loaded, because they say whether the user has consented to
  // it.
  const isHydrated = useSharedSettingsStore((settings) => settings.sharedSettingsHydrated)
  useWindowSurfaceTracking('browser_extracted', isHydrated)
  return (
    <AppProvider contentReady syncWindowChrome={false}>
      <main className="h-full overflow-hidden bg-content">
        <BrowserPanel visible surface="window" />
      </main>
    </AppProvider>
  )
}
