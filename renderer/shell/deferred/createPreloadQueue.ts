import { whenIdle } from '../../frame/util/whenIdle.ts'

type PreloadStep = () => Promise<unknown>

export const LONGEST_PRELOAD_WAIT_MS = 250

/**
 * Loads code in the background, one step at a time, whenever the main thread is idle. A later start continues
 * where the last one stopped. A failed step isn't repeated.
 */
export function createPreloadQueue(steps: readonly PreloadStep[]) {
  let next = 0
  let currentRun: object | undefined

  return function start({ requiresOnline = false } = {}): () => void {
    if (currentRun || next >= steps.length) return () => {}
    const run = {}
    currentRun = run
    let isStepInFlight = false
    let cancelIdle: (() => void) | undefined

    const end = () => {
      cancelIdle?.()
      cancelIdle = undefined
      if (requiresOnline) window.removeEventListener('online', schedule)
      if (currentRun === run) currentRun = undefined
    }
    const mayLoad = () => !requiresOnline || navigator.onLine

    function schedule() {
      if (currentRun !== run) return
      if (next >= steps.length && !isStepInFlight) end()
      else if (mayLoad() && !isStepInFlight && !cancelIdle)
        cancelIdle = whenIdle(takeStep, LONGEST_PRELOAD_WAIT_MS)
    }

    async function takeStep() {
      cancelIdle = undefined
      // Stop while offline. The `online` event schedules the step again.
      if (currentRun !== run || !mayLoad()) return
      const step = steps[next++]
      if (!step) return end()
      isStepInFlight = true
      try {
        await step()
      } catch {
        // Ignore the failure. The screen's code is loaded again on first use, and a failure is reported then.
      }
      isStepInFlight = false
      schedule()
    }

    if (requiresOnline) window.addEventListener('online', schedule)
    schedule()
    return end
  }
}
