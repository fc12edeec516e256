import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import { type FileReference, findFileReferences } from './findFileReferences.ts'

export type ProjectFileScope = { projectId: string; worktreePath?: string | undefined }
export type FileLinkSource = ReturnType<typeof createFileLinkSource>

/** Without a scope, that of the thread whose terminal it is. It is looked up at each use: threads move. */
export function createFileLinkSource(terminalId: string, given?: ProjectFileScope) {
  function readScope() {
    const { threads, projects } = useAppStore.getState()
    const thread = threadsById(threads).get(terminalId)
    const scope = given ?? thread
    const project =
      scope && !isHomeProjectId(scope.projectId) ? projectsById(projects).get(scope.projectId) : undefined
    return (
      project && { project, worktreePath: scope?.worktreePath ?? undefined, branch: thread?.worktreeBranch }
    )
  }
  return {
    findRefs(text: string): FileReference[] {
      const scope = readScope()
      return scope
        ? findFileReferences(text, resolveWorktreeLocation(scope.project.location, scope.worktreePath))
        : []
    },
    activate({ path, line }: FileReference): void {
      const scope = readScope()
      if (scope)
        openProjectFileInEditor(scope.project, scope.worktreePath, scope.branch, path, line).catch(
          showFailure,
        )
    },
  }
}
