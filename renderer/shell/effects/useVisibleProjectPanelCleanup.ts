/*
 * Watches the projects that the git review, the files panel and the file editor belong to, and
 * closes or hides these once their project is out of sight. Selectors read the project ids from
 * the stores, `useIsOutOfSight` checks them against the project records and the workspace filter,
 * and effects write the consequences back to the stores. A missing id doesn't count as out of
 * sight, so there is nothing to clear without a project.
 */
import { useEffect } from 'react'
import { useActiveWorkspaceProjectFilter } from '../../state/selectors/workspaces.ts'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { useAppStore } from '../../state/app/store.ts'
import { hasUnsavedFileEditorChanges } from '../../state/files/hasUnsavedFileEditorChanges.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { projectsById } from '../../state/selectors/records.ts'

/**
 * Closes panels and editors whose project was removed or belongs to another workspace. If a project's folder
 * has moved, its editor follows.
 */
export function useVisibleProjectPanelCleanup(): void {
  const gitProjectId = usePanelStore((panels) => panels.gitReviewContext?.projectId)
  const isGitOverlayOpen = usePanelStore((panels) => panels.gitOverlayOpen)
  const isGitLost = useIsOutOfSight(gitProjectId)
  const areFilesLost = useIsOutOfSight(usePanelStore((panels) => panels.filesPanelContext?.projectId))
  const editorProjectId = useFileEditorStore((editor) => editor.rootContext?.projectId)
  const isEditorLost = useIsOutOfSight(editorProjectId)
  const editorProject = useAppStore(({ projects }) => projectsById(projects).get(editorProjectId ?? ''))

  useEffect(() => {
    const panels = usePanelStore.getState()
    // The overlay needs a project to show. A missing id has to be checked separately, because
    // `useIsOutOfSight` returns false for it.
    if (isGitOverlayOpen && (isGitLost || gitProjectId === undefined)) panels.setGitOverlayOpen(false)
    if (isGitLost) panels.setGitReviewContext(null)
    if (areFilesLost) panels.setFilesPanelContext(null)
  }, [gitProjectId, isGitOverlayOpen, isGitLost, areFilesLost])

  useEffect(() => {
    if (!isEditorLost) return
    // Hide an editor with unsaved edits instead of closing it, so that the edits are kept until the user
    // returns.
    if (hasUnsavedFileEditorChanges()) useFileEditorStore.getState().setOverlayMode(null)
    else useFileEditorStore.getState().clearSession()
  }, [isEditorLost])

  // Runs when the editor gets a project and whenever the store holds a new record for it, which is
  // how a moved folder reaches the editor.
  useEffect(() => {
    if (editorProject) useFileEditorStore.getState().followProject(editorProject)
  }, [editorProject])
}

function useIsOutOfSight(projectId: string | undefined): boolean {
  const isInWorkspace = useActiveWorkspaceProjectFilter()
  return useAppStore(({ projects }) => {
    if (projectId === undefined) return false
    const project = projectsById(projects).get(projectId)
    // A removed project has no record and is out of sight. A home project stays in sight whichever
    // workspace is active.
    return !project || !(isHomeProject(project) || isInWorkspace(project))
  })
}
