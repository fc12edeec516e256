import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { isPanelTabShown } from '../../state/panels/isPanelTabShown.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { prepareRightPanelTab } from '../../threads/actions/panels/rightPanel.ts'
import { ports } from '../../threads/ports.ts'

/* A panel that is open behind another tab comes to the front; only one that is in sight closes. */

export function toggleBrowserPanel(): void {
  const panels = usePanelStore.getState()
  if (panels.browserPanelOpen && isShown('browser')) return panels.setBrowserPanelOpen(false)
  prepareRightPanelTab('browser')
  panels.openBrowserPanel()
}

export function toggleGlobalTerminalPanel(): void {
  const terminal = ports.terminals?.tabs.getState()
  if (!terminal) return
  const isAtBottom = useSharedSettingsStore.getState().terminalPosition === 'bottom'
  if (terminal.isOpen && terminal.source === 'global' && (isAtBottom || isShown('terminal'))) {
    return terminal.closePanel()
  }
  terminal.openGlobalPanel()
  if (isAtBottom) return
  prepareRightPanelTab('terminal')
  usePanelStore.getState().setRightPanelTab('terminal')
}

function isShown(tab: RightPanelTab): boolean {
  return isPanelTabShown(usePanelStore.getState(), useSharedSettingsStore.getState().terminalPosition, tab)
}
