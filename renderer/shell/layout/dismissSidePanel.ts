import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { closeRightPanel } from '../../threads/actions/panels/rightPanel.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/** Puts a floating side panel away, which stays open for as long as it holds an open terminal. */
export function dismissSidePanel(): void {
  closeRightPanel()
  if (useSharedSettingsStore.getState().terminalPosition === 'right') useShellTabStore.getState().closePanel()
}
