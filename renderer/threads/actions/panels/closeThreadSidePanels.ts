import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { isLastOpenInWorktree } from '../removal/worktreeGroups.ts'
import { closeWorktreeTerminals } from '../terminals/closeFolderTerminals.ts'
import { closeFolderPanels, isSameFolder } from './closeFolderPanels.ts'

/** Closes what stands beside the panes for the thread's sake. */
export function closeThreadSidePanels(thread: Thread): void {
  const panels = usePanelStore.getState()
  if (panels.deviceWorkspaceThreadId === thread.id) panels.setDeviceWorkspaceThreadId(null)
  if (panels.subAgentPanelContext?.threadId === thread.id) panels.setSubAgentPanelContext(null)
  closeFolderPanels((folder) => isSameFolder(folder, thread))
  // A server that runs there may be what the others are looked at with.
  if (thread.worktreePath && isLastOpenInWorktree(thread, useAppStore.getState().threads))
    closeWorktreeTerminals(thread.worktreePath, thread.remoteServerId)
}
