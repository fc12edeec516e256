import { callHost, readBridge } from '../../runtime/bridge.ts'
import { getThread } from '../../state/selectors/records.ts'

/** Only the desktop shell can open windows. */
export function canOpenThreadWindows(): boolean {
  return readBridge()?.openThreadWindow !== undefined
}

/**
 * Opens a thread in its own window. When the shell reports the new window, the main window shows a
 * placeholder in the thread's pane.
 */
export async function openThreadWindow(threadId: string): Promise<void> {
  const thread = getThread(threadId)
  if (!thread) return
  const { title, remoteServerId } = thread
  await callHost('openThreadWindow', { threadId, title, ...(remoteServerId && { remoteServerId }) })
}

export function returnThreadToMainWindow(threadId: string): Promise<void> {
  return callHost('returnThreadWindow', threadId)
}
