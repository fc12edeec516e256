import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { closeRightPanel } from '../../threads/actions/panels/rightPanel.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/** Closes what covers the panes, to show a thread: a phone's page, or a floating side panel. */
export function uncoverPanes(): void {
  usePanelStore.getState().closeMobileUtilityPage()
  uncoverMainArea()
}

/** Closes a side panel that floats over the main area in a narrow window. Returns whether there was one. */
export function uncoverMainArea(): boolean {
  const isCovered = document.querySelector('[data-quorvane-panel][data-overlay][data-shown]') !== null
  if (isCovered) dismissSidePanel()
  return isCovered
}

/** Closes a floating side panel, together with its terminal, which would otherwise keep it open. */
export function dismissSidePanel(): void {
  closeRightPanel()
  if (useSharedSettingsStore.getState().terminalPosition === 'right') useShellTabStore.getState().closePanel()
}
