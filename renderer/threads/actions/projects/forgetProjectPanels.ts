import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { closeFolderPanels } from '../panels/closeFolderPanels.ts'
import { endProjectTerminals } from '../terminals/closeFolderTerminals.ts'

/** Closes the terminals and panels of a project that was removed. */
export function forgetProjectPanels(projectId: string): void {
  void endProjectTerminals(projectId)
  useGitStatusStore.getState().forgetProject(projectId)
  closeFolderPanels((folder) => folder.projectId === projectId)
}
