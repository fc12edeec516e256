/*
 * Opens, raises or closes the browser and the global terminal, and tells buttons whether these are
 * visible. The toggles read the stores at the moment of the press, while the hooks subscribe to
 * the same conditions for rendering. The two must agree, or a button would show one state and act
 * on another.
 */
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { isPanelTabShown } from '../../state/panels/isPanelTabShown.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { usePanelTabShown } from '../../state/selectors/panels.ts'
import { prepareRightPanelTab } from '../../threads/actions/panels/rightPanel.ts'
import { useHomeShellTabsStore } from '../../terminal/shell/useHomeShellTabsStore.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/*
 * If a panel is open behind another tab, its toggle brings it to the front. Only a visible panel gets closed.
 */

export function toggleBrowserPanel(): void {
  const panels = usePanelStore.getState()
  if (panels.browserPanelOpen && isShown('browser')) return panels.setBrowserPanelOpen(false)
  prepareRightPanelTab('browser')
  panels.openBrowserPanel()
}

export function toggleGlobalTerminalPanel(): void {
  const terminal = useShellTabStore.getState()
  // Without a terminal state, the press does nothing.
  if (!terminal) return
  const isAtBottom = useSharedSettingsStore.getState().terminalPosition === 'bottom'
  // At the bottom, the terminal needs no tab check, so being open is enough. A terminal open for
  // another source isn't closed; the press switches to the global one.
  if (terminal.isOpen && terminal.source === 'global' && (isAtBottom || isShown('terminal'))) {
    return terminal.closePanel()
  }
  useHomeShellTabsStore.getState().open()
  terminal.openGlobalPanel()
  // The right panel's tab matters only when the terminal isn't at the bottom.
  if (isAtBottom) return
  prepareRightPanelTab('terminal')
  usePanelStore.getState().setRightPanelTab('terminal')
}

export function useIsBrowserPanelShown(): boolean {
  const isOpen = usePanelStore((panels) => panels.browserPanelOpen)
  // The hook stands before the && so that it runs on each render. After isOpen, it would be
  // skipped while the panel is closed, which breaks React's order of hooks.
  return usePanelTabShown('browser') && isOpen
}

export function useIsGlobalTerminalShown(): boolean {
  const isOpen = useShellTabStore((panel) => panel.isOpen && panel.source === 'global')
  const isAtBottom = useSharedSettingsStore((settings) => settings.terminalPosition === 'bottom')
  // As above, the hook comes first, so that no other operand can skip it.
  return (usePanelTabShown('terminal') || isAtBottom) && isOpen
}

function isShown(tab: RightPanelTab): boolean {
  return isPanelTabShown(usePanelStore.getState(), useSharedSettingsStore.getState().terminalPosition, tab)
}
