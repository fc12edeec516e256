/*
 * The tests put a mock in place of `callHost` and run on fake timers, so polling that would take
 * minutes or hours finishes at once. A store test subscribes or registers, advances the clock
 * until the request settles, and then reads the store's current state. The stores keep their state
 * from one test to the next, so each run test has its own item ID, and each thread case ends by
 * marking its workflow terminal. The cache test needs neither host nor clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { WorkflowRun } from '../../contracts/records/threads/workflowRun.ts'
import { callHost } from '../../runtime/bridge.ts'
import { ByteBudgetLru } from './ByteBudgetLru.ts'
import { useThreadLiveWorkflowStore } from './useThreadLiveWorkflowStore.ts'
import { useWorkflowRunStore } from './useWorkflowRunStore.ts'

// Only `callHost` is replaced; the module's other exports stay real. Vitest hoists this call above
// the imports, so the stores receive the mock as well.
vi.mock(import('../../runtime/bridge.ts'), async (original) => ({ ...(await original()), callHost: vi.fn() }))

const location = { kind: 'posix' as const, path: '/p' }
const run = (fields: Partial<WorkflowRun> = {}): WorkflowRun => ({
  runId: 'r',
  agentCount: 1,
  phases: [],
  unphasedAgents: [{ agentId: 'a', label: 'A', state: 'done', chat: [{ role: 'user', text: 'Hi' }] }],
  ...fields,
})
const host = vi.mocked(callHost as (name: string, payload: object) => Promise<{ run: WorkflowRun | null }>)
/**
 * One payload per request, so the length of this list is also the number of requests since the
 * last reset.
 */
const payloads = () => host.mock.calls.map(([, payload]) => payload as { includeAgentChats?: true })

beforeEach(() => {
  vi.useFakeTimers()
  host.mockReset().mockImplementation(async () => ({ run: run({ status: 'running' }) }))
})
afterEach(() => vi.useRealTimers())

describe('a workflow run that is being watched', () => {
  const { subscribe } = useWorkflowRunStore.getState()
  const entry = (id: string) => useWorkflowRunStore.getState().byItemId[id]
  const chatOf = (id: string) => entry(id)?.run?.unphasedAgents[0]?.chat

  it('is loaded once for all subscribers, with chats only while one needs them', async () => {
    const leave = subscribe('i1', '/m.json', location)
    expect(entry('i1')).toMatchObject({ loading: true, run: null })
    // Advancing by 0 ms moves no time forward but lets the pending promise callbacks run, so the
    // answer reaches the store.
    await vi.advanceTimersByTimeAsync(0)
    // The mock's answer contains a chat even though none was requested, so the store itself must
    // have removed it.
    expect([payloads().length, chatOf('i1')]).toEqual([1, undefined])
    const leaveChat = subscribe('i1', '/m.json', location, undefined, true)
    await vi.advanceTimersByTimeAsync(0)
    expect(payloads().at(-1)?.includeAgentChats).toBe(true)
    expect(chatOf('i1')).toHaveLength(1)
    // The repeated call must be harmless while the first subscriber remains. The chat goes at
    // once, without a new request.
    leaveChat()
    leaveChat()
    expect(chatOf('i1')).toBe(undefined)
    leave()
    // The run is still `running`, yet a minute without subscribers adds no request to the earlier
    // two.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(payloads()).toHaveLength(2)
    // A new subscriber sees the last state at once.
    subscribe('i1', '/m.json', location)()
    expect(entry('i1')).toMatchObject({ loading: false, run: { runId: 'r' } })
  })

  it('is requested again after a failure, but not after it has ended', async () => {
    host.mockRejectedValueOnce(new Error('No such host'))
    const leave = subscribe('i2', '/m.json', location)
    await vi.advanceTimersByTimeAsync(0)
    expect(entry('i2')).toMatchObject({ loading: false, error: 'No such host' })
    // The rejection was for one call only, so the retry gets this answer. The total stays at two
    // because a completed run ends the polling.
    host.mockResolvedValue({ run: run({ status: 'completed' }) })
    await vi.advanceTimersByTimeAsync(120_000)
    expect(entry('i2')).toMatchObject({ error: null, run: { status: 'completed' } })
    expect(payloads()).toHaveLength(2)
    leave()
  })

  it('ignores the answer for a manifest that is no longer watched', async () => {
    let answer: (result: { run: WorkflowRun }) => void = () => undefined
    // The first request hangs until `answer` is called, by which time the item watches
    // `/new.json`. The second request gets the default run `r`.
    host.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
    const leaveOld = subscribe('i3', '/old.json', location)
    await vi.advanceTimersByTimeAsync(0)
    const leave = subscribe('i3', '/new.json', location)
    answer({ run: run({ runId: 'old' }) })
    await vi.advanceTimersByTimeAsync(0)
    expect(entry('i3')).toMatchObject({ manifestPath: '/new.json', run: { runId: 'r' } })
    leaveOld()
    leave()
  })
})

describe('the workflow of a thread', () => {
  const { register } = useThreadLiveWorkflowStore.getState()
  const isLive = () => useThreadLiveWorkflowStore.getState().liveThreadIds.has('t')
  const workflow = { threadId: 't', itemId: 'i', manifestPath: '/m.json', location }

  // The first word is both part of the title and the expected result. The two `null` rows enclose
  // the limit of ten minutes: 540 seconds still count, 660 don't.
  it.each<[string, string, number, () => Promise<{ run: WorkflowRun | null }>]>([
    [
      'counts',
      'it is still running',
      3 * 3600,
      async () => ({ run: run({ status: 'running', startTime: 1 }) }),
    ],
    ['does not count', 'it has ended', 5, async () => ({ run: run({ status: 'failed' }) })],
    ['counts', 'it has not started yet', 9 * 60, async () => ({ run: null })],
    ['does not count', 'it has not started after ten minutes', 11 * 60, async () => ({ run: null })],
    ['counts', 'its host is offline', 60, () => Promise.reject(new Error('offline'))],
  ])('%s as running if %s', async (counts, _case, seconds, answer) => {
    host.mockImplementation(answer)
    register(workflow)
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    expect(isLive()).toBe(counts === 'counts')
    useThreadLiveWorkflowStore.getState().markTerminal('t', 'i')
    // No timer may remain, or polling would go on for a finished workflow and run into the next
    // case, which uses the same thread.
    expect([isLive(), vi.getTimerCount()]).toEqual([false, 0])
  })
})

it('a cache drops its oldest entries when it is full, and stores none that exceed its size', () => {
  const lru = new ByteBudgetLru<string>({ maxEntries: 2, maxBytes: 1000 })
  // `retain` returns the keys that were not kept, which can include the one just passed in.
  expect(lru.retain('big', 's', 'x'.repeat(1000))).toEqual(['big'])
  // Retaining `a` again makes it newer than `b`, so with room for two entries, `c` pushes out `b`.
  expect([
    lru.retain('a', 's', 1),
    lru.retain('b', 's', 2),
    lru.retain('a', 's', 3),
    lru.retain('c', 's', 4),
  ]).toEqual([[], [], [], ['b']])
  // `take` also removes the entry, so the estimate is back at 0 afterwards.
  expect([lru.take('b'), lru.take('a'), lru.take('c'), lru.estimatedBytes]).toEqual([undefined, 's', 's', 0])
})
