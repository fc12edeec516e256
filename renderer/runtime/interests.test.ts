/*
 * Checks when changes to the watched threads reach listeners, and in what order the threads are
 * listed. The registry is module state shared by the tests, so each one releases its handles and
 * the cleanup empties the rest. Fake timers control the delay between a view's release and the
 * removal of its thread.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { beginRuntimeHistoryScan, usableRuntimeHistoryScan } from './history/historyScans.ts'
import {
  forgetRecentRuntimeWireInterest,
  noteRendererEventInterestWireCoverage,
  rememberRecentRuntimeWireInterest,
  retainRendererEventInterest,
  snapshotRendererEventInterests,
  subscribeRendererEventInterests,
  type RendererEventInterestSnapshot,
} from './interests.ts'

const heard: (readonly string[])[] = []
let unsubscribe: () => void

beforeEach(() => {
  vi.useFakeTimers()
  heard.length = 0
  unsubscribe = subscribeRendererEventInterests((snapshot) => heard.push(snapshot.runtimeThreadIds))
})
// Waiting 1000 ms outlasts the 250 ms release delay and the delivery after it. Without this, the
// next test would start with old threads or an old last delivered list.
afterEach(async () => {
  for (const id of 'abcdef') forgetRecentRuntimeWireInterest(id)
  await vi.advanceTimersByTimeAsync(1000)
  unsubscribe()
  vi.useRealTimers()
})

const retain = (threadId: string) => retainRendererEventInterest('runtime', threadId)

it('lists the threads that views show, newest first', async () => {
  const handles = ['a', 'b', 'a'].map(retain)
  rememberRecentRuntimeWireInterest('c')
  expect(snapshotRendererEventInterests().runtimeThreadIds).toEqual(['a', 'b', 'c'])
  await handles[2]!.ready
  // The four changes happen before the queued microtask runs, so they arrive as one list.
  expect(heard).toEqual([['a', 'b', 'c']])
  for (const handle of handles) handle.release()
})

it("doesn't notify hosts when a view is replaced by another one of the same thread", async () => {
  const [first, second] = [retain('a'), retain('a')]
  await first.ready
  first.release()
  // A second release of one handle must not count, or it would use up the other view's
  // registration.
  first.release()
  await vi.advanceTimersByTimeAsync(1000)
  second.release()
  await vi.advanceTimersByTimeAsync(100)
  // Only 100 of the 250 ms have passed, so this cancels the pending removal and the list never
  // changes.
  const again = retain('a')
  await vi.advanceTimersByTimeAsync(1000)
  expect(heard).toEqual([['a']])
  again.release()
  await vi.advanceTimersByTimeAsync(1000)
  expect(heard).toEqual([['a'], []])
})

it('also lists the last four threads that were shown before', () => {
  for (const id of 'abcde') rememberRecentRuntimeWireInterest(id)
  expect(snapshotRendererEventInterests().runtimeThreadIds).toEqual(['e', 'd', 'c', 'b'])
})

it('resolves `ready` after all listeners were called, even if one throws or opens another thread', async () => {
  const inner: RendererEventInterestSnapshot[] = []
  const ends = [
    subscribeRendererEventInterests(() => {
      throw new Error('broken listener')
    }),
    subscribeRendererEventInterests((snapshot) => {
      inner.push(snapshot)
      // The change is made during a delivery, so it causes a second one. Thread b is still listed
      // then, because its release delay is running.
      if (inner.length === 1) retain('b').release()
    }),
  ]
  vi.spyOn(console, 'error').mockReturnValue()
  const handle = retain('a')
  await handle.ready
  expect(inner[0]!.runtimeThreadIds).toEqual(['a'])
  await vi.advanceTimersByTimeAsync(0)
  expect(heard).toEqual([['a'], ['b', 'a']])
  handle.release()
  for (const end of ends) end()
})

it("reports whether a thread's events have arrived without a gap", () => {
  const first = retain('a')
  noteRendererEventInterestWireCoverage(['a'], 'mac')
  const second = retain('a')
  // The first handle stays false even after coverage begins, because nothing had registered the
  // thread before it.
  expect([first.continuous, second.continuous]).toEqual([false, true])

  beginRuntimeHistoryScan('a', 'mac').finish('cursor', 1)
  noteRendererEventInterestWireCoverage(null, 'mac')
  // The value is computed on each read, so losing the socket changes an existing handle.
  expect(second.continuous).toBe(false)
  expect(usableRuntimeHistoryScan('a', 'mac')?.coverageLost).toBe(true)
  for (const handle of [first, second]) handle.release()
})
