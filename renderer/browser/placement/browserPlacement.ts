/*
 * Derives how the main window presents the browser from the tabs, panel and dock stores, so a
 * component that uses the hook renders again when a selected value changes. The checks go from
 * strongest to weakest: extraction beats the floating overlay, which beats the side panel.
 */
import { useBrowserDockStore } from '../stores/useBrowserDockStore.ts'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { usePanelTabShown } from '../../state/selectors/panels.ts'

/**
 * Where the main window shows its single browser. "background" means rendered but invisible, while an agent
 * uses it.
 */
export type BrowserPlacementMode = 'hidden' | 'fullscreen' | 'drawer' | 'docked' | 'background'

export function useBrowserPlacement(): BrowserPlacementMode {
  const isExtracted = useBrowserTabsStore((state) => state.extracted)
  const isFloating = usePanelStore((state) => state.browserOverlayOpen)
  const isMaximized = usePanelStore((state) => state.browserOverlayMaximized)
  const isPanelOpen = usePanelStore((state) => state.browserPanelOpen)
  const isTabChosen = usePanelTabShown('browser')
  const isShownInPanel = useBrowserDockStore((state) => state.isShownInPanel)
  if (isExtracted) return 'hidden'
  if (isFloating) return isMaximized ? 'fullscreen' : 'drawer'
  // An open panel alone gives "background": its browser tab must also be chosen, or the dock store
  // must report it shown.
  return isPanelOpen && (isTabChosen || isShownInPanel) ? 'docked' : 'background'
}
