import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { isLastOpenInWorktree } from '../removal/worktreeGroups.ts'
import { closeIdleTerminals } from '../terminals/closeFolderTerminals.ts'
import { closeFolderPanels, isSameFolder } from './closeFolderPanels.ts'

/** Closes the side panels that belong to the thread. */
export function closeThreadSidePanels(thread: Thread): void {
  const panels = usePanelStore.getState()
  if (panels.deviceWorkspaceThreadId === thread.id) panels.setDeviceWorkspaceThreadId(null)
  if (panels.subAgentPanelContext?.threadId === thread.id) panels.setSubAgentPanelContext(null)
  closeFolderPanels((folder) => isSameFolder(folder, thread))
  // Close the worktree's terminals only with its last thread, because others may still need them.
  if (thread.worktreePath && isLastOpenInWorktree(thread, useAppStore.getState().threads))
    void closeIdleTerminals(thread.worktreePath, thread.remoteServerId)
}
