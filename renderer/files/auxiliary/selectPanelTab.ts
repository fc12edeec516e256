import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { useAppStore } from '../../state/app/store.ts'
import { hasUnsavedFileEditorChanges } from '../../state/files/hasUnsavedFileEditorChanges.ts'
import { showGitReviewPanelFor } from '../../state/panels/followFocusedThread.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectActiveProjectId } from '../../state/selectors/panes.ts'
import { currentPanelTarget, openPanelTabContent } from '../../threads/actions/panels/dockPanelTab.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { prepareRightPanelTab } from '../../threads/actions/panels/rightPanel.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import type { AuxiliaryPanelState } from './useAuxiliaryPanelState.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/**
 * Shows a tab in the side panel. A closed tab opens with the panel's folder, or with that of the focused
 * thread.
 */
export function selectPanelTab(tab: RightPanelTab, state: AuxiliaryPanelState): void {
  const panels = usePanelStore.getState()
  prepareRightPanelTab(tab)
  panels.clearBottomPanelDockTab(tab)
  if (!state.isOpen[tab]) openTab(tab, state)
  panels.setRightPanelTab(tab)
}

function openTab(tab: RightPanelTab, state: AuxiliaryPanelState): void {
  const { isGlobalTerminal, thread, deviceThread } = state
  const panels = usePanelStore.getState()
  // If the editor has unsaved changes, keep its folder, because the editor wouldn't open another one until
  // they are saved.
  const staysPut = showsFolder(state) || (tab === 'files' && hasUnsavedFileEditorChanges())
  const followed = panels.rightPanelFollowsThread && !staysPut && folderInView()
  const target = followed || state.target || currentPanelTarget()
  switch (tab) {
    case 'git':
      return target && showGitReviewPanelFor({ ...target, worktreePath: target.worktreePath ?? undefined })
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

/**
 * Whether the panel already shows a folder. The next tab should then show the same folder, even if it belongs
 * to another project than the focused thread.
 */
const showsFolder = ({ activeTab, isOpen, isGlobalTerminal }: AuxiliaryPanelState): boolean =>
  isOpen[activeTab] &&
  (activeTab === 'git' || activeTab === 'files' || (activeTab === 'terminal' && !isGlobalTerminal))

/**
 * Returns the folder of the focused thread or draft. A tab opens with this folder and not with the one that
 * it showed last, which may be the worktree of a thread that was archived in the meantime.
 */
function folderInView() {
  const isAnyOpen = selectActiveProjectId(useAppStore.getState()) !== null
  const folder = isAnyOpen ? currentPanelTarget() : undefined
  return isHomeProjectId(folder?.projectId) ? undefined : folder
}
