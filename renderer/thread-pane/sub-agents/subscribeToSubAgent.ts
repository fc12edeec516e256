import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { RuntimeEvent } from '../../contracts/records/threads/runtimeEvent.ts'

type Viewer = { threadId: string; parentItemId: string; viewerId: string }

export type SubAgentSource = {
  subscribe: (viewer: Viewer) => Promise<{ history: RuntimeEvent[]; leaseMs?: number | undefined }>
  unsubscribe: (viewer: Viewer) => Promise<unknown>
  isRunning: () => boolean
  onHistory: (history: RuntimeEvent[]) => void
  /** Called when the first attempt to subscribe has ended, successfully or not. */
  onReady: () => void
}

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 15_000

const viewersByRun = new Map<string, Set<string>>()

/**
 * Keeps the host sending a sub-agent's items. Call `stop` when the run has ended, and `dispose`
 * when the view is unmounted.
 */
export function subscribeToSubAgent(threadId: string, parentItemId: string, source: SubAgentSource) {
  const viewer = { threadId, parentItemId, viewerId: crypto.randomUUID() }
  const key = `${threadId}:${parentItemId}`
  viewersByRun.set(key, (viewersByRun.get(key) ?? new Set<string>()).add(viewer.viewerId))
  let isStopped = false
  let isDisposed = false
  let isInFlight = false
  let isFirst = true
  let isLeased = false
  let hasLeft = false
  let retryMs = FIRST_RETRY_MS
  let timer: ReturnType<typeof setTimeout> | undefined

  async function attempt() {
    if (!isFirst && !source.isRunning()) return stop()
    isInFlight = true
    let nextInMs: number | undefined
    try {
      const { history, leaseMs = 0 } = await source.subscribe(viewer)
      if (history.length > 0) source.onHistory(history)
      retryMs = FIRST_RETRY_MS
      if (leaseMs > 0) {
        isLeased = true
        nextInMs = Math.max(1, Math.floor(leaseMs / 3))
      }
    } catch {
      // If the subscription fails, keep showing what was already received. The next attempt also gets what
      // was missed.
      nextInMs = retryMs
      retryMs = Math.min(LONGEST_RETRY_MS, retryMs * 2)
    }
    isInFlight = false
    if (isFirst && !isDisposed) source.onReady()
    isFirst = false
    const isRunning = source.isRunning()
    if (isStopped || (isLeased && !isRunning)) stop()
    else if (isRunning && nextInMs) timer = setTimeout(() => void attempt(), nextInMs)
  }

  function stop() {
    isStopped = true
    clearTimeout(timer)
    if (isInFlight || hasLeft) return
    // If the host's subscriptions don't expire (no `leaseMs`), all views of this window share one. So don't
    // end it while another view needs it.
    const isShared = [...(viewersByRun.get(key) ?? [])].some((id) => id !== viewer.viewerId)
    if (isShared && !isLeased) return
    hasLeft = true
    source.unsubscribe(viewer).catch(ignoreFailure)
  }

  function dispose() {
    isDisposed = true
    viewersByRun.get(key)?.delete(viewer.viewerId)
    if (viewersByRun.get(key)?.size === 0) viewersByRun.delete(key)
    stop()
  }

  void attempt()
  return { stop, dispose }
}

/**
 * Prevents duplicate text when a history is loaded. Removes the text of those items that this window already
 * has, because it would be appended to them a second time.
 */
export function withoutKnownText(history: RuntimeEvent[], hasText: (itemId: string) => boolean) {
  return history.filter((event) => event.type !== 'content.delta' || event.replace || !hasText(event.itemId))
}
