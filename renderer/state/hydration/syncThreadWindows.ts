import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../app/store.ts'
import { useThreadWindowsStore } from '../app/threadWindows.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { threadsById } from '../selectors/records.ts'

let firstReading: Promise<void> = Promise.resolve()

/** Settles when the desktop shell has first reported which threads have their own windows. */
export function threadWindowsRead(): Promise<void> {
  return firstReading
}

/**
 * Keeps the main window in sync with the desktop shell's standalone thread windows. Returns a function that
 * stops this.
 */
export function syncThreadWindows(): () => void {
  const bridge = readBridge()
  let hasChanged = false
  let isStopped = false
  const unsubscribe = bridge?.onThreadWindowsChanged?.(({ threadIds }) => {
    hasChanged = true
    takeThreadWindows(threadIds)
  })
  const stopClosing = useAppStore.subscribe((state) => state.threads, closeWindowsOfEndedThreads)
  firstReading = readThreadWindows()
  firstReading.catch((error: unknown) => captureRendererException(error, { featureArea: 'thread-window' }))

  async function readThreadWindows() {
    const threadIds = await bridge?.getThreadWindowIds?.()
    if (threadIds && !hasChanged && !isStopped) takeThreadWindows(threadIds)
  }
  return () => {
    isStopped = true
    unsubscribe?.()
    stopClosing()
  }
}

/**
 * Stores which threads have their own windows. When such a window closes, its thread's draft is read again,
 * since the user may have typed there.
 */
function takeThreadWindows(threadIds: readonly string[]): void {
  const { ownWindowThreadIds, setOwnWindowThreadIds } = useThreadWindowsStore.getState()
  setOwnWindowThreadIds(threadIds)
  for (const threadId of ownWindowThreadIds) {
    if (!threadIds.includes(threadId)) useAppStore.getState().reloadThreadDraftContent(threadId)
  }
}

/**
 * Closes a thread's own window when the thread is marked done or archived, in any window or on another
 * device. Threads that were already done keep their windows.
 */
function closeWindowsOfEndedThreads(threads: Thread[], before: Thread[]): void {
  for (const threadId of useThreadWindowsStore.getState().ownWindowThreadIds) {
    const [now, was] = [threadsById(threads).get(threadId), threadsById(before).get(threadId)]
    if (was && ((now?.done && !was.done) || (now?.archived && !was.archived)))
      ignoreFailure(readBridge()?.closeThreadWindow?.(threadId))
  }
}
