import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../app/store.ts'
import { useThreadWindowsStore } from '../app/threadWindows.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { threadsById } from '../selectors/records.ts'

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

/** What a window left typed in its thread's composer when it was closed, this one must read again. */
function takeThreadWindows(threadIds: readonly string[]): void {
  const { ownWindowThreadIds, setOwnWindowThreadIds } = useThreadWindowsStore.getState()
  setOwnWindowThreadIds(threadIds)
  for (const threadId of ownWindowThreadIds) {
    if (!threadIds.includes(threadId)) useAppStore.getState().reloadThreadDraftContent(threadId)
  }
}

/** Whoever ended them: this window, theirs, or another device. One that was done already stays open. */
function closeWindowsOfEndedThreads(threads: Thread[], before: Thread[]): void {
  for (const threadId of useThreadWindowsStore.getState().ownWindowThreadIds) {
    const [now, was] = [threadsById(threads).get(threadId), threadsById(before).get(threadId)]
    if (was && ((now?.done && !was.done) || (now?.archived && !was.archived)))
      ignoreFailure(readBridge()?.closeThreadWindow?.(threadId))
  }
}
