import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isAbsoluteEditorPath } from '../../state/files/editorPaths.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import { type FileReference, findFileReferences } from './findFileReferences.ts'

export type ProjectFileScope = { projectId: string; worktreePath?: string | undefined }
export type FileLinkSource = ReturnType<typeof createFileLinkSource>

/**
 * Creates links for file references in a terminal's output. Without `given`, paths are resolved in the folder
 * of the terminal's thread. That folder is looked up on each use, because a thread can move to another one.
 */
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
    /**
     * Opens the file of a reference. `folders` are the folders in which the shell may have been when the text
     * was printed.
     */
    activate(reference: FileReference, folders: readonly string[]): void {
      const scope = readScope()
      if (!scope) return
      const { project, worktreePath, branch } = scope
      const open = (path: string) =>
        openProjectFileInEditor(project, worktreePath, branch, path, reference.line)
      findMeantFile(reference, folders, resolveWorktreeLocation(project.location, worktreePath))
        .then(open)
        .catch(showFailure)
    },
  }
}

/**
 * Finds the file of a reference. Programs print paths relative to their working folder, which may be a
 * subfolder of the project.
 */
async function findMeantFile(
  { path, text }: FileReference,
  folders: readonly string[],
  projectLocation: ProjectLocation,
): Promise<string> {
  if (isAbsoluteEditorPath(text)) return path
  try {
    const paths = [...folders.map((folder) => `${folder}/${path}`), path]
    const { found } = await callHost('findProjectPaths', { projectLocation, paths })
    const file = found.find((each) => each?.type === 'file')
    if (file) return file.path
    // Search by the end of the path, because it may be relative to a subfolder. For example, some programs
    // run in each package of a project.
    const { entries } = await callHost('searchProjectFiles', { projectLocation, query: path, limit: 5 })
    const ending = entries.filter((entry) => entry.type === 'file' && entry.path.endsWith(`/${path}`))
    return ending.length === 1 ? ending[0]!.path : path
  } catch {
    return path // Opening the file shows the error.
  }
}
