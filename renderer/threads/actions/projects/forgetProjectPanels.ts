import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { closeFolderPanels } from '../panels/closeFolderPanels.ts'
import { closeIdleProjectTerminals, endProjectTerminals } from '../terminals/closeFolderTerminals.ts'

/**
 * Closes the terminals and panels of a project that was removed. If it is only hidden in this client, programs in
 * its terminals keep running.
 */
export function forgetProjectPanels(projectId: string, { isHidden = false } = {}): void {
  void (isHidden ? closeIdleProjectTerminals : endProjectTerminals)(projectId)
  useGitStatusStore.getState().forgetProject(projectId)
  closeFolderPanels((folder) => folder.projectId === projectId)
}
