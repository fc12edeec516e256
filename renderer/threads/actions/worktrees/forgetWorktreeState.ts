import { draftChoices, setDraftChoices, takeOverDraftChoices } from '../../submissions/draftChoices.ts'
import { draftIdsOfProject } from '../../../state/drafts/draftIdsOfProject.ts'
import { worktreeKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { closeFolderPanels } from '../panels/closeFolderPanels.ts'
import { endWorktreeTerminals } from '../terminals/closeFolderTerminals.ts'

/**
 * Closes everything that shows a worktree which is being removed. Drafts that were meant for the worktree
 * stay with the project.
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
  for (const draftId of draftIdsOfProject(projectId)) {
    takeOverDraftChoices(draftId) // Another window may have stored some.
    if (draftChoices(draftId).worktree?.worktreePath === worktreePath)
      setDraftChoices(draftId, { worktree: undefined })
  }
}
