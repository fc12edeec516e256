import { isAnyOverlayOpen } from '../../state/panels/overlays.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/** Whole for "overlay". Over a screen that covers the panes, as a drawer; else beside them. */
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
