/*
 * Checks the timing and the sharing of subscriptions on a fake clock that starts at 0.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type SubAgentSource, subscribeToSubAgent } from './subscribeToSubAgent.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

function watch(subscribe: SubAgentSource['subscribe']) {
  const unsubscribe = vi.fn<SubAgentSource['unsubscribe']>(async () => undefined)
  const source = { subscribe, unsubscribe, isRunning: () => true, onHistory() {}, onReady() {} }
  return { unsubscribe, ...subscribeToSubAgent('thread', 'run', source) }
}

it('retries a failed subscription at increasing intervals, and renews it before it expires', async () => {
  const times: number[] = []
  const view = watch(async () => {
    // `push` returns the new length, so the first three attempts fail.
    if (times.push(Date.now()) <= 3) throw new Error('offline')
    return { history: [], leaseMs: 1500 }
  })
  await vi.advanceTimersByTimeAsync(7600)
  view.stop()
  view.dispose()
  await vi.advanceTimersByTimeAsync(5000)
  // The failures wait 1000, 2000 and 4000 ms. The lease of 1500 is renewed after a third, 500 ms
  // later, and `stop` cancels the next renewal.
  expect(times).toEqual([0, 1000, 3000, 7000, 7500])
  expect(view.unsubscribe).toHaveBeenCalledOnce()
})

it('ends a shared subscription only when its last viewer leaves', async () => {
  const views = [1, 2].map(() => watch(async () => ({ history: [] })))
  const left = () => views.map(({ unsubscribe }) => unsubscribe.mock.calls.length)
  views[0]!.dispose()
  // The first view was disposed during its request, so whether it unsubscribes is decided once
  // that has settled.
  await vi.advanceTimersByTimeAsync(0)
  expect(left()).toEqual([0, 0])
  views[1]!.dispose()
  expect(left()).toEqual([0, 1])
})
