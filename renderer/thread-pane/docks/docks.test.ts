/*
 * Tests the logic behind the docks without rendering them: the context usage summary, the place of
 * a dropped queue item, and the polling of a task's output. The first two are tables of inputs and
 * results, and the last steps through time with a fake clock.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { BackgroundTaskOutputFollower } from './backgroundTasks/BackgroundTaskOutputFollower.ts'
import { contextUsageSummary } from './context/contextUsageSummary.ts'
import { queuePlaceAt } from './followUps/followUpContent.ts'

afterEach(() => void vi.useRealTimers())

it.each([
  [
    'as a percentage of the maximum that the agent reports',
    { usedTokens: 50_000, maxTokens: 200_000 },
    undefined,
    { percent: 25, remainingTokens: 150_000, detail: '50K of 200K tokens' },
  ],
  [
    'as at most 100 percent of the chosen context size',
    { usedTokens: 250_000 },
    '200k',
    { percent: 100, remainingTokens: 0 },
  ],
  [
    'without a percentage if the agent reports a maximum of 0',
    { usedTokens: 5, maxTokens: 0 },
    '200k',
    { percent: undefined, headline: 'Context of 0 tokens' },
  ],
  [
    'without a percentage if the maximum is unknown',
    { usedTokens: 5, breakdown: [] },
    undefined,
    { percent: undefined, breakdown: [{ id: 'used', tokens: 5 }] },
  ],
])('shows the context usage %s', (_case, reportedUsage, contextSize, summary) => {
  const thread = { config: { model: 'm', contextSize }, presentationMode: 'gui' as const }
  expect(contextUsageSummary({ thread, agentStatus: undefined, reportedUsage })).toMatchObject(summary)
})

// The index counts places in the queue without the moved item. For a dropped at 1, the others are
// b and c, so it goes before c; at 2 nothing follows, hence null. Undefined means that nothing
// moves.
it.each([
  ['a', 2, 'moves to the end', null],
  ['a', 1, 'moves before c', 'c'],
  ['c', 0, 'moves before a', 'a'],
  ['b', 1, 'stays in its place', undefined],
  ['gone', 0, 'is ignored, because it has left the queue', undefined],
])('the item %s dropped at index %i of the queue a, b, c %s', (id, index, _move, beforeId) => {
  expect(queuePlaceAt(['a', 'b', 'c'], id, index)).toBe(beforeId)
})

it("polls a task's output while it is shown, one request at a time, and pauses after a failure", async () => {
  vi.useFakeTimers()
  const follower = new BackgroundTaskOutputFollower()
  const read = vi.fn(async (): Promise<unknown> => ({ output: 'up', totalBytes: 2, truncated: false }))
  // Stops and starts again at once, before any read can settle. The two calls counted after 2.5
  // seconds include those of both starts.
  follower.start(read)()
  let stop = follower.start(read)
  await vi.advanceTimersByTimeAsync(2500)
  expect([read.mock.calls.length, follower.getState().status]).toEqual([2, 'ready'])

  // Ten seconds while stopped must add no calls. The next read returns a number as its output,
  // which counts as a failure, and neither waiting nor starting again may then read once more, so
  // the total stays at 3.
  stop()
  await vi.advanceTimersByTimeAsync(10_000)
  read.mockResolvedValueOnce({ output: 7 })
  stop = follower.start(read)
  await vi.advanceTimersByTimeAsync(10_000)
  stop()
  stop = follower.start(read)
  expect([read.mock.calls.length, follower.getState().status]).toEqual([3, 'error'])

  follower.retry()
  // Advancing by 0 ms lets the pending promises settle without letting time pass.
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState().status).toBe('ready')
  stop()
})
