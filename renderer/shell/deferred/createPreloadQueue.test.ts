/*
 * Drives the preload queue with fake timers and a fake window, to check that it resumes where it
 * stopped and waits while offline.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPreloadQueue } from './createPreloadQueue.ts'

/**
 * A bare event target is enough, because the queue only adds and removes its `online` listener on
 * it.
 */
const page = new EventTarget()
const browser = { onLine: true }

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('window', page)
  vi.stubGlobal('navigator', browser)
  browser.onLine = true
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const takenSteps = (count: number) => {
  const taken: number[] = []
  const steps = Array.from({ length: count }, (_, index) => async () => {
    taken.push(index)
    // The second step fails, yet the later ones must still run.
    if (index === 1) throw new Error('This chunk is missing.')
  })
  return { taken, start: createPreloadQueue(steps) }
}

it('continues preloading after a failure or a cancelled run', async () => {
  const { taken, start } = takenSteps(5)
  const cancel = start()
  // A start during a run does nothing, so no step is taken twice.
  start()
  // Each step waits at most 250 ms, so three waits cover steps 0, 1 and 2.
  await vi.advanceTimersByTimeAsync(3 * 250)
  cancel()
  await vi.advanceTimersByTimeAsync(5000)
  expect(taken).toEqual([0, 1, 2])

  start()
  await vi.advanceTimersByTimeAsync(5000)
  // The queue is used up by now, so this start must not repeat a step.
  start()
  await vi.advanceTimersByTimeAsync(5000)
  expect(taken).toEqual([0, 1, 2, 3, 4])
})

it('waits for a connection if the code is loaded over the network', async () => {
  const { taken, start } = takenSteps(2)
  browser.onLine = false
  start({ requiresOnline: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(taken).toEqual([])

  // Must come before the event, because the listener checks `onLine` again.
  browser.onLine = true
  page.dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(taken).toEqual([0, 1])
})
