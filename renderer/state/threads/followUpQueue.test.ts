/*
 * Checks when fetchFollowUpQueue stores the host's answer and when it drops it. The stubbed host
 * leaves its promise open, so a test can act during the read. The store outlives each test, so
 * every case has its own thread id.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FollowUpQueue } from '../../contracts/records/threads/runtimeEvent.ts'
import { fetchFollowUpQueue, useFollowUpQueueStore } from './followUpQueue.ts'

const queue = (prompt: string): FollowUpQueue => ({ items: [{ id: '1', prompt, stagedAt: 1 }] })
let answer: (queue: FollowUpQueue | null) => void

beforeEach(() => {
  const host = { getThreadFollowUpQueue: () => new Promise((resolve) => (answer = resolve)) }
  vi.stubGlobal('quorvane', host)
})
afterEach(() => vi.unstubAllGlobals())

it.each([
  ['is shown', 't1', false, true, 'old'],
  ['is ignored if a newer event has arrived', 't2', true, true, 'new'],
  ['is ignored if it is no longer needed', 't3', false, false, undefined],
])(
  'a queue of follow-ups that was read from the host %s',
  async (_name, threadId, hasEvent, isWanted, prompt) => {
    // Runs up to the host call before it returns, so the guard is taken before the event below.
    const read = fetchFollowUpQueue(threadId, () => isWanted)
    if (hasEvent) useFollowUpQueueStore.getState().setQueue(threadId, queue('new'))
    answer(queue('old'))
    await read
    expect(useFollowUpQueueStore.getState().byThread[threadId]?.queue.items[0]?.prompt).toBe(prompt)
  },
)
