import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../app/store.ts'
import { useThreadWindowsStore } from '../app/threadWindows.ts'

let firstReading: Promise<void> = Promise.resolve()

/** Settles when the host has first told which threads have windows of their own. */
export function threadWindowsRead(): Promise<void> {
  return firstReading
}

/** Keeps the main window in step with the host's standalone thread windows. The answer stops it. */
export function syncThreadWindows(): () => void {
  const bridge = readBridge()
  let hasChanged = false
  let isStopped = false
  const unsubscribe = bridge?.onThreadWindowsChanged?.(({ threadIds }) => {
    hasChanged = true
    takeThreadWindows(threadIds)
  })
  firstReading = readThreadWindows()
  firstReading.catch((error: unknown) => captureRendererException(error, { featureArea: 'thread-window' }))

  async function readThreadWindows() {
    const threadIds = await bridge?.getThreadWindowIds?.()
    if (threadIds && !hasChanged && !isStopped) takeThreadWindows(threadIds)
  }
  return () => {
    isStopped = true
    unsubscribe?.()
  }
}

/** What a window left typed in its thread's composer when it was closed, this one must read again. */
function takeThreadWindows(threadIds: readonly string[]): void {
  const { ownWindowThreadIds, setOwnWindowThreadIds } = useThreadWindowsStore.getState()
  setOwnWindowThreadIds(threadIds)
  for (const threadId of ownWindowThreadIds) {
    if (!threadIds.includes(threadId)) useAppStore.getState().reloadThreadDraftContent(threadId)
  }
}
