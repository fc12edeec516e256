import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { closeFolderPanels } from '../panels/closeFolderPanels.ts'
import { closeWorktreeTerminals } from '../terminals/closeFolderTerminals.ts'

/** Closes all that is shown of a worktree that is going, or gone. */
export function forgetWorktreeState(worktreePath: string, remoteServerId: string | undefined): void {
  closeWorktreeTerminals(worktreePath, remoteServerId)
  useGitStatusStore.getState().clearWorktreeStatus(worktreePath)
  closeFolderPanels((folder) => folder.worktreePath === worktreePath)
}
