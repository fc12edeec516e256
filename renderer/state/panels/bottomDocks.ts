import { useShallow } from 'zustand/shallow'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import {
  type BottomPanelDocks,
  EMPTY_BOTTOM_PANEL_DOCKS,
  type PanelState,
  type RightPanelTab,
} from './panelState.ts'
import { usePanelStore } from './usePanelStore.ts'

/**
 * Returns the tabs docked under the panes. Tabs can only be docked there while the terminal is at the bottom.
 */
export function useBottomPanelDockSlots(): BottomPanelDocks {
  const isAtBottom = useSharedSettingsStore((state) => state.terminalPosition === 'bottom')
  return usePanelStore(
    useShallow((state) => (isAtBottom ? selectShownDocks(state) : EMPTY_BOTTOM_PANEL_DOCKS)),
  )
}

export function selectShownDocks(state: PanelState): BottomPanelDocks {
  const shown = (tab: RightPanelTab | null) => (tab !== null && hasContent(state, tab) ? tab : null)
  const { left, right } = state.bottomPanelDocks
  return { left: shown(left), right: shown(right) }
}

function hasContent(state: PanelState, tab: RightPanelTab): boolean {
  switch (tab) {
    case 'git':
      return state.gitReviewAsPanel && state.gitReviewContext !== null
    case 'files':
      return state.filesPanelContext !== null
    case 'browser':
      return state.browserPanelOpen
    case 'usage':
      return state.usagePanelOpen
    case 'notes':
      return state.notesPanelOpen
    default:
      return true
  }
}
