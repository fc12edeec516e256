import { updateInNextFrame } from '../../frame/util/frameOrder.ts'
import { HIDDEN_FLUSH_INTERVAL_MS } from '../limits.ts'

export type ThreadFilter = (threadId: string) => boolean

export type FlushSchedule = {
  /**
   * Updates the times at which queued events are applied. Call when events were added or removed, or when
   * other threads become visible.
   */
  reschedule: () => void
  clear: () => void
}

/**
 * Decides when queued events are applied: with the next frame for visible threads, and four times a second
 * for all others. `flush` runs for a few milliseconds and returns whether events are left.
 */
export function createFlushSchedule(options: {
  waitingThreads: () => readonly string[]
  isVisible: ThreadFilter
  flush: (mayDrain: ThreadFilter) => boolean
}): FlushSchedule {
  const { waitingThreads, isVisible, flush } = options
  const isHidden: ThreadFilter = (threadId) => !isVisible(threadId)
  let frame: number | undefined
  let hiddenTimer: ReturnType<typeof setTimeout> | undefined
  let continuationTimer: ReturnType<typeof setTimeout> | undefined
  let continuation: ThreadFilter | undefined

  function run(mayDrain: ThreadFilter) {
    if (flush(mayDrain)) {
      // Events are left. Continue at once with the threads that this run was for. `reschedule` takes care of
      // all other threads.
      continuation = mayDrain
      continuationTimer ??= setTimeout(runContinuation, 0)
    }
    reschedule()
  }

  function runContinuation() {
    continuationTimer = undefined
    if (continuation) run(continuation)
  }

  function reschedule() {
    const waiting = waitingThreads()
    if (!waiting.some(isVisible)) {
      if (frame !== undefined) cancelAnimationFrame(frame)
      frame = undefined
    } else {
      frame ??= updateInNextFrame(() => {
        frame = undefined
        run(isVisible)
      })
    }
    if (!waiting.some(isHidden)) {
      clearTimeout(hiddenTimer)
      hiddenTimer = undefined
    } else {
      hiddenTimer ??= setTimeout(() => {
        hiddenTimer = undefined
        run(isHidden)
      }, HIDDEN_FLUSH_INTERVAL_MS)
    }
  }

  return {
    reschedule,
    clear() {
      if (frame !== undefined) cancelAnimationFrame(frame)
      clearTimeout(hiddenTimer)
      clearTimeout(continuationTimer)
      frame = hiddenTimer = continuationTimer = continuation = undefined
    },
  }
}
