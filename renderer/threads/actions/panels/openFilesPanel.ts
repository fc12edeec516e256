import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isSameFilesRoot, makeFilesRootContext } from '../../../state/files/filesRoot.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { worktreeBranchForPath } from '../worktrees/worktreeBranchForPath.ts'
import { activateFilesRoot } from './activateFilesRoot.ts'
import { isSameFolder } from './closeFolderPanels.ts'
import { openWorkspacePage } from './openGitReview.ts'
import { closeRightPanel, isDockedElsewhere, prepareRightPanelTab } from './rightPanel.ts'

/**
 * Shows the files of a folder, and opens the folder in the editor. With `toggleCloseIfActive`, closes the
 * panel if it already shows them.
 */
export function openFilesPanel(
  projectId: string,
  worktreePath?: string | null,
  { toggleCloseIfActive = false } = {},
): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  if (!project) return
  const branch = worktreePath && worktreeBranchForPath(projectId, worktreePath)
  const root = makeFilesRootContext(project, worktreePath, branch)
  const { rootContext } = useFileEditorStore.getState()
  const wasActive = isSameFilesRoot(rootContext, root)
  if (!activateFilesRoot(root)) return

  const panels = usePanelStore.getState()
  const { filesPanelContext, gitReviewContext, rightPanelTab } = panels
  const isCompact = isCompactLayout()
  const isShown =
    wasActive &&
    filesPanelContext !== null &&
    isSameFolder(filesPanelContext, root) &&
    rightPanelTab === 'files' &&
    !isDockedElsewhere('files')
  if (toggleCloseIfActive && isShown && !isCompact) return closeRightPanel()

  prepareRightPanelTab('files')
  panels.setFilesPanelContext({
    projectId,
    projectName: root.projectName,
    rootLabel: root.rootLabel,
    ...(root.worktreePath && { worktreePath: root.worktreePath }),
  })
  if (!isCompact) return panels.setRightPanelTab('files')
  const folder = { projectId, ...(root.worktreePath && { worktreePath: root.worktreePath }) }
  const isReviewed = gitReviewContext !== null && isSameFolder(gitReviewContext, folder)
  openWorkspacePage(isReviewed ? gitReviewContext : folder, 'files')
}
