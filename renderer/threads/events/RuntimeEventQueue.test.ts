import { beforeEach, describe, expect, it } from 'vitest'
import type { RuntimeEvent } from '../../contracts/records/threads/runtimeEvent.ts'
import { drainMarksOf, drainRuntimeQueueBudgeted, RuntimeEventQueue } from './RuntimeEventQueue.ts'

const any = () => true
const words = (threadId: string, count: number, delta = 'word'): RuntimeEvent[] =>
  Array.from({ length: count }, () => ({
    type: 'content.delta',
    threadId,
    itemId: 'i1',
    stream: 'assistant_text',
    delta,
  }))

/** A clock that advances by one step each time it is read. */
function steppingClock(stepMs: number) {
  let now = 0
  return () => (now += stepMs)
}

describe('a queue of runtime events', () => {
  let queue: RuntimeEventQueue
  beforeEach(() => {
    queue = new RuntimeEventQueue()
  })

  it('serves threads in turn, 512 events at a time', () => {
    queue.enqueue('a', words('a', 300))
    queue.enqueue('b', words('b', 300))
    const sizes = () => queue.drainBudgeted(any, 4, () => 0).batches.map((b) => [b.threadId, b.events.length])
    expect(sizes()).toEqual([
      ['a', 300],
      ['b', 212],
    ])
    queue.enqueue('a', words('a', 10))
    expect(sizes()).toEqual([
      ['b', 88],
      ['a', 10],
    ])
    expect(queue.getDiagnostics()).toMatchObject({ queuedEvents: 0, queuedBytes: 0 })
  })

  it('returns at least one batch, and more until the time budget is used up', () => {
    for (const id of ['a', 'b', 'c']) queue.enqueue(id, words(id, 1))
    expect(queue.drainBudgeted(any, 0).batches).toHaveLength(1)
    const applied: string[] = []
    const run = drainRuntimeQueueBudgeted(
      queue,
      any,
      (batches) => applied.push(...batches.map(({ threadId }) => threadId)),
      100,
      steppingClock(1),
    )
    expect(applied).toEqual(['b', 'c'])
    expect(run).toEqual({ drainedThreads: 2, drainedEvents: 2, hasMore: false })
  })

  it('holds the events of blocked threads until they are resumed', () => {
    queue.block('a')
    expect(queue.enqueue('a', words('a', 3))).toEqual({ accepted: true, overflowed: false, blocked: true })
    expect(queue.drain(any)).toEqual([])
    queue.resume('a')
    expect(queue.drain(any)).toHaveLength(1)
  })

  it('blocks a thread that exceeds its memory limit, and drops its events', () => {
    const [event] = words('a', 1)
    const probe = new RuntimeEventQueue()
    probe.enqueue('a', [event!])
    queue = new RuntimeEventQueue({ maxThreadBytes: 2 * probe.queuedBytes })
    expect(queue.enqueue('a', words('a', 2)).overflowed).toBe(false)
    expect(queue.enqueue('a', words('a', 1))).toEqual({ accepted: false, overflowed: true, blocked: true })
    expect(queue.getDiagnostics()).toMatchObject({ queuedEvents: 0, overflowCount: 1, blockedThreads: 1 })
    queue.clear()
    expect(queue.getDiagnostics()).toMatchObject({ overflowCount: 1, blockedThreads: 0 })
    expect(queue.peakQueuedBytes).toBe(2 * probe.queuedBytes)
  })

  it('reports the last complete host message in a batch, and whether the batch splits the next one', () => {
    queue.enqueue('a', words('a', 400), { sequence: 7, space: 'loopback' })
    queue.enqueue('a', words('a', 200), { sequence: 8, space: 'loopback', transcriptComplete: false })
    const [first] = queue.drainBudgeted(any, 4, () => 0).batches
    expect(drainMarksOf(first!)).toEqual({
      sequences: { loopback: 7 },
      hasUnsequenced: false,
      transcriptComplete: false,
      isSplit: true,
    })
    const [rest] = queue.drain(any)
    expect(drainMarksOf(rest!)).toMatchObject({ sequences: { loopback: 8 }, isSplit: false })
  })

  it('discards events that a loaded history includes, separately for each event stream', () => {
    queue.enqueue('a', words('a', 1), { sequence: 5, space: 'ipc' })
    queue.enqueue('a', words('a', 1), { sequence: 5, space: 'loopback' })
    queue.enqueue('a', words('a', 1, 'new'), { sequence: 6, space: 'loopback' })
    queue.discardThroughSequence('a', 5, 'loopback')
    expect(queue.queuedEvents).toBe(2)
    queue.discardThroughSequence('a', 5, 'ipc')
    queue.discardThroughSequence('a', 6, 'loopback')
    expect(queue.has('a')).toBe(false)
    expect(queue.queuedBytes).toBe(0)
  })
})
