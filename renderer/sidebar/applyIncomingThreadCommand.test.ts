/*
 * Checks with fake timers that a deletion from elsewhere is retried, not lost, while its thread is
 * pinned.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { Thread } from '../contracts/records/threads/thread.ts'
import { useAppStore } from '../state/app/store.ts'
import { pinThread } from '../state/threads/holds.ts'
import { applyIncomingThreadCommand } from './applyIncomingThreadCommand.ts'

/**
 * Hoisted because Vitest moves `vi.mock` above the imports, and its factory refers to this mock.
 */
const removed = vi.hoisted(() => vi.fn())
vi.mock('../threads/actions/catalog/catalogHostAdapter.ts', () => ({
  catalogHostAdapter: () => ({ removeConfirmedThreads: removed }),
}))

afterEach(() => vi.useRealTimers())

it("waits until this window's change is saved before it removes a thread deleted elsewhere", () => {
  vi.useFakeTimers()
  useAppStore.setState({ threads: [{ id: 'a' } as Thread] })
  const answer = pinThread('a')
  applyIncomingThreadCommand({ kind: 'delete', threadId: 'a' }, undefined)
  // Covers five retries, one each 1000 ms. Each finds the pin and schedules another.
  vi.advanceTimersByTime(5000)
  expect(removed).not.toHaveBeenCalled()
  answer()
  // Reaches the sixth retry, the first without the pin.
  vi.advanceTimersByTime(1000)
  expect(removed).toHaveBeenCalledExactlyOnceWith(['a'])
})
