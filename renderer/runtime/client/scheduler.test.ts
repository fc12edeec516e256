/*
 * Checks how the scheduler hands out, queues and frees request slots per host, on a fake clock so
 * that pauses pass at once. Some tests queue requests by name through `asker` and compare the
 * order in which they were granted, while others call the scheduler directly and look at its
 * leases or `stats`. Grants arrive through promises, so `settle` has to run before the recorded
 * order is complete.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RequestLane } from './requestLane.ts'
import { RemoteRequestScheduler, type RequestLease } from './scheduler.ts'

const host = 'http://host.test'

// Must run before a scheduler is built, because its constructor picks up `Date.now` at that
// moment.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Requests slots in order, and records the names of those that were granted. */
function asker(scheduler: RemoteRequestScheduler) {
  const granted: string[] = []
  const leases = new Map<string, RequestLease>()
  return {
    granted,
    ask(name: string, lane: RequestLane, signal?: AbortSignal) {
      return scheduler.acquire(host, lane, signal).then((lease) => {
        granted.push(name)
        leases.set(name, lease)
      })
    },
    async release(name: string) {
      leases.get(name)?.release()
      await settle()
    },
  }
}

const settle = () => vi.advanceTimersByTimeAsync(0)

test('every request limit is at least one, and background requests also obey the limit for bulk requests', () => {
  const none = new RemoteRequestScheduler({ maxTotal: 0, maxBulk: 0, maxBackground: 0 })
  const lease = none.tryAcquire(host, 'background')
  expect(lease).toBeDefined()
  expect(none.tryAcquire(host, 'control')).toBeUndefined()

  // The background limit of 5 is cut to the bulk limit of 2, so the third request gets no lease.
  // Control requests count only towards the total of 9.
  const wide = new RemoteRequestScheduler({ maxTotal: 9, maxBulk: 2, maxBackground: 5 })
  const background = [1, 2, 3].map(() => wide.tryAcquire(host, 'background'))
  expect(background.filter(Boolean)).toHaveLength(2)
  expect(wide.tryAcquire(host, 'control')).toBeDefined()
})

test('requests are admitted by the priority of their lane, and in order within a lane', async () => {
  const scheduler = new RemoteRequestScheduler({ maxTotal: 1 })
  const { ask, granted, release } = asker(scheduler)
  void ask('first', 'background')
  void ask('image', 'background')
  void ask('click', 'interactive')
  void ask('token', 'control')
  void ask('click 2', 'interactive')
  await settle()
  for (const name of ['first', 'token', 'click', 'click 2', 'image']) await release(name)
  expect(granted).toEqual(['first', 'token', 'click', 'click 2', 'image'])
  expect(Object.values(scheduler.stats(host)).every((number) => number === 0)).toBe(true)
})

test('a new request does not overtake one that waits in a higher lane', async () => {
  const scheduler = new RemoteRequestScheduler({ maxTotal: 1 })
  const { ask } = asker(scheduler)
  void ask('busy', 'interactive')
  void ask('token', 'control')
  await settle()
  expect(scheduler.tryAcquire(host, 'interactive')).toBeUndefined()
  expect(scheduler.tryAcquire('http://other.test', 'interactive')).toBeDefined()
})

test('releasing a lease twice frees only one slot', () => {
  const scheduler = new RemoteRequestScheduler({ maxTotal: 2 })
  const lease = scheduler.tryAcquire(host, 'interactive')
  scheduler.tryAcquire(host, 'interactive')
  // Two slots are held. The second call finds the lease already given up, so the count goes from 2
  // to 1 and not to 0.
  lease?.release()
  lease?.release()
  expect(scheduler.stats(host).activeInteractive).toBe(1)
})

test('a request that is cancelled while it waits takes no slot', async () => {
  const scheduler = new RemoteRequestScheduler({ maxTotal: 1 })
  const { ask, granted, release } = asker(scheduler)
  const gone = new AbortController()
  void ask('busy', 'interactive')
  const waiting = ask('gone', 'interactive', gone.signal)
  void ask('next', 'interactive')
  // `acquire` queues a request before it first yields, so the abort already finds it waiting and
  // takes it out of the queue.
  gone.abort(new Error('closed'))
  await expect(waiting).rejects.toThrow('closed')
  await release('busy')
  expect(granted).toEqual(['busy', 'next'])
})

test('after an overload only background requests wait, and they continue by themselves', async () => {
  const scheduler = new RemoteRequestScheduler()
  const { ask, granted } = asker(scheduler)
  scheduler.noteOverload(host, 5_000)
  void ask('image', 'background')
  void ask('click', 'interactive')
  await vi.advanceTimersByTimeAsync(4_999)
  expect(granted).toEqual(['click'])
  await vi.advanceTimersByTimeAsync(1)
  expect(granted).toEqual(['click', 'image'])
})

test("repeated overloads lower a host's request limit to a minimum, and successes raise it again", async () => {
  const scheduler = new RemoteRequestScheduler({ maxTotal: 20, maxBulk: 16, maxBackground: 8 })
  const admitted = () => {
    const leases = Array.from({ length: 20 }, () => scheduler.tryAcquire(host, 'interactive'))
    const held = leases.filter((lease) => lease !== undefined)
    for (const lease of held) lease.release()
    return held.length
  }
  // Occupy one slot all the time, because the scheduler forgets the limits of an idle host.
  scheduler.tryAcquire(host, 'control')
  // The bulk limit goes 16, 8, 4, 2 and then stays at its floor of 2. The control slot doesn't
  // count towards it.
  for (let times = 0; times < 9; times += 1) scheduler.noteOverload(host)
  expect(admitted()).toBe(2)
  // Releases don't count towards recovery during the one-second pause, so the check above leaves
  // the limit at 2.
  await vi.advanceTimersByTimeAsync(1_000)
  // Each call releases what it was granted, and eight releases raise the limit by 2. From 2 to 16
  // takes seven steps, or 56 releases, which 40 calls with at least 2 each exceed.
  const widths = Array.from({ length: 40 }, admitted)
  expect(widths[0]).toBe(2)
  expect(widths).toEqual(widths.toSorted((a, b) => a - b))
  expect(widths.at(-1)).toBe(16)
})

test('a reset rejects waiting requests, and leases from before it no longer free a slot', async () => {
  const scheduler = new RemoteRequestScheduler({ maxTotal: 1 })
  const lease = await scheduler.acquire(host, 'interactive')
  const waiting = expect(scheduler.acquire(host, 'background')).rejects.toMatchObject({ name: 'AbortError' })
  scheduler.reset()
  await waiting
  const next = await scheduler.acquire(host, 'interactive')
  // This lease belongs to the bucket that the reset discarded, so its release lowers only that old
  // count and `next` keeps its slot.
  lease.release()
  expect(scheduler.stats(host).activeInteractive).toBe(1)
  next.release()
})
