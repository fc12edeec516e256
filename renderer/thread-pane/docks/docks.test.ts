import { afterEach, expect, it, vi } from 'vitest'
import { BackgroundTaskOutputFollower } from './backgroundTasks/BackgroundTaskOutputFollower.ts'
import { contextUsageSummary } from './context/contextUsageSummary.ts'
import { queuePlaceAt } from './followUps/followUpContent.ts'

afterEach(() => void vi.useRealTimers())

it.each([
  [
    { usedTokens: 50_000, maxTokens: 200_000 },
    undefined,
    { percent: 25, remainingTokens: 150_000, detail: '50K of 200K tokens' },
  ],
  [{ usedTokens: 250_000 }, '200k', { percent: 100, remainingTokens: 0 }],
  [{ usedTokens: 5, maxTokens: 0 }, '200k', { percent: undefined, headline: 'Context of 0 tokens' }],
  [
    { usedTokens: 5, breakdown: [] },
    undefined,
    { percent: undefined, breakdown: [{ id: 'used', tokens: 5 }] },
  ],
])(
  'describes the context usage %j, with the chosen context size %s, as %j',
  (reportedUsage, contextSize, summary) => {
    const thread = { config: { model: 'm', contextSize }, presentationMode: 'gui' as const }
    expect(contextUsageSummary({ thread, agentStatus: undefined, reportedUsage })).toMatchObject(summary)
  },
)

it.each([
  ['a', 2, null],
  ['a', 1, 'c'],
  ['c', 0, 'a'],
  ['b', 1, undefined],
  ['gone', 0, undefined],
])(
  'the item %s dropped at index %i of the queue a, b, c goes before %s (null: to the end, undefined: stays)',
  (id, index, beforeId) => {
    expect(queuePlaceAt(['a', 'b', 'c'], id, index)).toBe(beforeId)
  },
)

it("polls a task's output while it is shown, one request at a time, and pauses after a failure", async () => {
  vi.useFakeTimers()
  const follower = new BackgroundTaskOutputFollower()
  const read = vi.fn(async (): Promise<unknown> => ({ output: 'up', totalBytes: 2, truncated: false }))
  follower.start(read)()
  let stop = follower.start(read)
  await vi.advanceTimersByTimeAsync(2500)
  expect([read.mock.calls.length, follower.getState().status]).toEqual([2, 'ready'])

  stop()
  await vi.advanceTimersByTimeAsync(10_000)
  read.mockResolvedValueOnce({ output: 7 })
  stop = follower.start(read)
  await vi.advanceTimersByTimeAsync(10_000)
  stop()
  stop = follower.start(read)
  expect([read.mock.calls.length, follower.getState().status]).toEqual([3, 'error'])

  follower.retry()
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState().status).toBe('ready')
  stop()
})
