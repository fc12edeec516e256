import { hasUnsavedFileEditorChanges } from '../../../state/files/hasUnsavedFileEditorChanges.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'

export type Folder = { projectId: string; worktreePath?: string | null | undefined }

/** Whether both are the same folder: the project's own folder, or one of its worktrees. */
export function isSameFolder(a: Folder, b: Folder): boolean {
  return a.projectId === b.projectId && (a.worktreePath || '') === (b.worktreePath || '')
}

/** Closes the git review, the files panel and the editor if they show one of these folders. */
export function closeFolderPanels(isClosing: (folder: Folder) => boolean): void {
  const panels = usePanelStore.getState()
  if (panels.gitReviewContext && isClosing(panels.gitReviewContext)) {
    panels.setGitOverlayOpen(false)
    panels.setGitReviewContext(null)
  }
  if (panels.filesPanelContext && isClosing(panels.filesPanelContext)) panels.setFilesPanelContext(null)
  const { rootContext, clearSession } = useFileEditorStore.getState()
  // Keep unsaved text, because the user wasn't asked about it.
  if (rootContext && isClosing(rootContext) && !hasUnsavedFileEditorChanges()) clearSession()
}
