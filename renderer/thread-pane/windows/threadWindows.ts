import { callHost, readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

/** Only the desktop shell has windows to give. */
export function canOpenThreadWindows(): boolean {
  return readBridge()?.openThreadWindow !== undefined
}

/** The main window lets go of the thread's pane when the shell reports the new window. */
export async function openThreadWindow(threadId: string): Promise<void> {
  const thread = threadsById(useAppStore.getState().threads).get(threadId)
  if (!thread) return
  const { title, remoteServerId } = thread
  await callHost('openThreadWindow', { threadId, title, ...(remoteServerId && { remoteServerId }) })
}

export function returnThreadToMainWindow(threadId: string): Promise<void> {
  return callHost('returnThreadWindow', threadId)
}
