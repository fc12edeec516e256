import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { lookForMissingPaths } from '../../../files/foundPaths.ts'
import { resolveWorktreeLocation } from '../../../threads/actions/input/locateThread.ts'
import { useAppStore } from '../../app/store.ts'
import { useFileEditorStore } from '../../files/useFileEditorStore.ts'
import { projectTreeRootKey, useProjectTreeStore } from '../../files/useProjectTreeStore.ts'

/** Refreshes the file tree and the open files if they show this folder. */
export function filesChanged(projectId: string, worktreePath?: string): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  if (project) lookForMissingPaths(resolveWorktreeLocation(project.location, worktreePath))
  const { rootContext, bumpRefreshToken, refreshOpenBuffers } = useFileEditorStore.getState()
  const isInEditor =
    rootContext?.projectId === projectId && (!worktreePath || worktreePath === rootContext.worktreePath)
  // The file tree and the editor may show different folders, for instance after the user has opened a file
  // from a conversation. So check each of them.
  const isInTree = useProjectTreeStore.getState().rootKey === projectTreeRootKey(projectId, worktreePath)
  if (isInEditor || isInTree) bumpRefreshToken()
  if (isInEditor) ignoreFailure(refreshOpenBuffers()) // A file that can't be read keeps its content.
}
