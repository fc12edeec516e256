import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { isDocked } from '../../../state/panels/panelRules.ts'
import type { RightPanelTab } from '../../../state/panels/panelState.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'

/**
 * Call before selecting a tab in the right panel. If the panel is split and already shows this tab beside the
 * selected one, ends the split, so that the tab isn't shown twice.
 */
export function prepareRightPanelTab(tab: RightPanelTab): void {
  const { rightPanelSplit, setRightPanelSplit } = usePanelStore.getState()
  if (rightPanelSplit?.tab === tab) setRightPanelSplit(null)
}

/**
 * Whether the user has dragged the tab to another place: beside the selected tab of the right panel, or to
 * the bottom.
 */
export function isDockedElsewhere(tab: RightPanelTab): boolean {
  const panels = usePanelStore.getState()
  const isAtBottom = useSharedSettingsStore.getState().terminalPosition === 'bottom'
  return panels.rightPanelSplit?.tab === tab || (isAtBottom && isDocked(panels, tab))
}

export function closeRightPanel(): void {
  usePanelStore.getState().closeAllPanels()
}
