import { draftChoices, setDraftChoices, takeOverDraftChoices } from '../../submissions/draftChoices.ts'
import { worktreeKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { closeFolderPanels } from '../panels/closeFolderPanels.ts'
import { endWorktreeTerminals } from '../terminals/closeFolderTerminals.ts'

/**
 * Closes everything that shows a worktree which is being removed. A draft that was meant for the
 * worktree stays with the project.
 */
export function forgetWorktreeState(
  projectId: string,
  worktreePath: string,
  remoteServerId: string | undefined,
): void {
  const key = worktreeKey(projectId, worktreePath)
  endWorktreeTerminals(worktreePath, remoteServerId)
  useGitStatusStore.getState().clearWorktreeStatus(key)
  closeFolderPanels(
    (folder) => Boolean(folder.worktreePath) && worktreeKey(folder.projectId, folder.worktreePath!) === key,
  )
  takeOverDraftChoices(projectId) // Another tab may have stored some before it was closed.
  if (draftChoices(projectId).worktree?.worktreePath === worktreePath)
    setDraftChoices(projectId, { worktree: undefined })
}
