import { takeInNextFrame } from '../../frame/util/frameOrder.ts'
import { HIDDEN_FLUSH_INTERVAL_MS } from '../limits.ts'

export type ThreadFilter = (threadId: string) => boolean

export type FlushSchedule = {
  /** Call whenever events came or went, or other threads came on screen. */
  reschedule: () => void
  clear: () => void
}

/**
 * Decides when events that wait are applied: those of threads on screen with the next frame, all others four times a
 * second. `flush` works for a few milliseconds and answers whether it left anything.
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
      // The newest one wins: whatever it leaves out is found again by the rescheduling after it.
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
      frame ??= takeInNextFrame(() => {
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
