import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { closeRightPanel } from '../../threads/actions/panels/rightPanel.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/** For a thread that is to be seen now: a phone's page would lie over it, as a floating side panel does. */
export function uncoverPanes(): void {
  usePanelStore.getState().closeMobileUtilityPage()
  uncoverMainArea()
}

/** Puts away the side panel that floats over the main area in a narrow window, if there is one, and tells so. */
export function uncoverMainArea(): boolean {
  const isCovered = document.querySelector('[data-quorvane-panel][data-overlay][data-shown]') !== null
  if (isCovered) dismissSidePanel()
  return isCovered
}

/** Puts a floating side panel away, which stays open for as long as it holds an open terminal. */
export function dismissSidePanel(): void {
  closeRightPanel()
  if (useSharedSettingsStore.getState().terminalPosition === 'right') useShellTabStore.getState().closePanel()
}
