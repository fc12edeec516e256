import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { showGitReviewPanelFor } from '../../state/panels/followFocusedThread.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { currentPanelTarget, openPanelTabContent } from '../../threads/actions/panels/dockPanelTab.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { prepareRightPanelTab } from '../../threads/actions/panels/rightPanel.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import type { AuxiliaryPanelState } from './useAuxiliaryPanelState.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/** Shows a tab in the side panel, and opens it on the panel's folder where it was closed. */
export function selectPanelTab(tab: RightPanelTab, state: AuxiliaryPanelState): void {
  const panels = usePanelStore.getState()
  prepareRightPanelTab(tab)
  panels.clearBottomPanelDockTab(tab)
  if (!state.isOpen[tab]) openTab(tab, state)
  panels.setRightPanelTab(tab)
}

function openTab(
  tab: RightPanelTab,
  { target = currentPanelTarget(), isGlobalTerminal, thread, deviceThread }: AuxiliaryPanelState,
): void {
  const panels = usePanelStore.getState()
  switch (tab) {
    case 'git': {
      // What it showed last may be the worktree of a thread that was archived meanwhile.
      const isFollowed = panels.rightPanelFollowsThread && thread && !isHomeProjectId(thread.projectId)
      const folder = isFollowed ? thread : target
      return folder && showGitReviewPanelFor({ ...folder, worktreePath: folder.worktreePath ?? undefined })
    }
    case 'files':
      return target && openFilesPanel(target.projectId, target.worktreePath)
    case 'terminal':
      if (isGlobalTerminal) return useShellTabStore.getState().openGlobalPanel()
      return target && openProjectTerminal(target.projectId, target.worktreePath)
    case 'ports':
      return panels.setPortsPanelOpen(true)
    case 'devices': {
      const shown = panels.rightPanelFollowsThread ? (thread ?? deviceThread) : (deviceThread ?? thread)
      return shown && panels.setDeviceWorkspaceThreadId(shown.id)
    }
    default:
      return openPanelTabContent(tab)
  }
}
