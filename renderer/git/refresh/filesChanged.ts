import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'

/** Has the tree and the open files read anew when they show that folder. */
export function filesChanged(projectId: string, worktreePath?: string): void {
  const { rootContext, bumpRefreshToken, refreshOpenBuffers } = useFileEditorStore.getState()
  if (rootContext?.projectId !== projectId || (worktreePath && worktreePath !== rootContext.worktreePath))
    return
  bumpRefreshToken()
  ignoreFailure(refreshOpenBuffers()) // A file that can't be read now stays as it is shown.
}
