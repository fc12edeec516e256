import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import type { GitReviewContext } from '../../../state/panels/panelState.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { isSameFolder } from './closeFolderPanels.ts'
import { closeRightPanel, isDockedElsewhere, prepareRightPanelTab } from './rightPanel.ts'
import { routeWindowNavigation } from '../navigation/routeWindowNavigation.ts'

/** Shows the changes in a folder, or closes the panel if it already shows them. */
export function openGitReview(
  projectId: string,
  worktreePath?: string | null,
  originComposerId?: string | null,
): void {
  const folder = { projectId, ...(worktreePath && { worktreePath }) }
  if (routeWindowNavigation({ kind: 'review' })) return
  const panels = usePanelStore.getState()
  const isPanel = useSharedSettingsStore.getState().gitReviewMode === 'panel'
  const context = { ...folder, ...(originComposerId && { originComposerId }) }

  if (isCompactLayout()) return openWorkspacePage(context, 'git')
  const isShown =
    panels.gitReviewAsPanel &&
    panels.gitReviewContext !== null &&
    isSameFolder(panels.gitReviewContext, folder) &&
    panels.rightPanelTab === 'git' &&
    !isDockedElsewhere('git')
  if (isPanel && isShown) return closeRightPanel()

  panels.setGitReviewContext(context)
  if (isPanel) prepareRightPanelTab('git')
  panels.setGitReviewAsPanel(isPanel)
  if (isPanel) panels.setRightPanelTab('git')
  else panels.setGitOverlayOpen(true)
}

/** Opens a folder's page on a phone, which shows its changes and its files as two tabs. */
export function openWorkspacePage(context: GitReviewContext, tab: 'git' | 'files'): void {
  const panels = usePanelStore.getState()
  panels.setGitReviewContext(context)
  panels.setGitReviewAsPanel(true)
  panels.setRightPanelTab(tab)
  panels.openMobileUtilityPage('workspace')
}
