import { isAnyOverlayOpen } from '../../state/panels/overlays.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/**
 * Shows the browser: full-screen if `mode` is "overlay", otherwise in the side panel. While another overlay
 * is open, uses a drawer instead of the side panel.
 */
export function showBrowser(mode: string): void {
  const panels = usePanelStore.getState()
  if (mode === 'overlay' || isAnyOverlayOpen()) {
    if (panels.browserPanelOpen) panels.setRightPanelTab('browser')
    panels.setBrowserOverlayMaximized(mode === 'overlay')
    panels.setBrowserOverlayOpen(true)
    return
  }
  if (mode === 'panel') panels.setBrowserOverlayOpen(false)
  panels.openBrowserPanel()
}
