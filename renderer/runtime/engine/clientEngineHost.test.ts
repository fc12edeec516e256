/*
 * Tests how a ClientEngineHost keeps its promises when the worker answers, overflows, fails, hangs
 * or speaks another protocol. The host gets fake workers, which answer only when a test calls
 * `deliver()`, so a test decides what is still pending when something goes wrong. Time is faked
 * too, and the limits for age, answers and hung workers are reached by advancing the clock. Work
 * is posted to the worker within the call that requests it, so a test can deliver or fail right
 * afterwards. The expected counts and error names follow from the limits and lane states in the
 * host.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { ClientEngineHost, type ClientEngineOptions } from './clientEngineHost.ts'
import {
  ClientEngineDisposedError,
  ClientEngineOverflowError,
  ClientEngineProtocolError,
  ClientEngineSupersededError,
  ClientEngineTimeoutError,
  ClientEngineUnavailableError,
  UnsupportedJsonValueError,
} from './engineErrors.ts'
import { fakeEngineWorkers } from './fakeEngineWorkers.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const pong = JSON.stringify({ type: 'pong', receivedAt: 1 })
/**
 * With 5,004 characters, this exceeds the 4,096 that the page parses itself when the worker fails.
 * The short `pong` isn't rescued in that way either, because only `parse-json` work is done on the
 * page then.
 */
const longJson = JSON.stringify(['x'.repeat(5000)])

/**
 * `worker` is a function because a restart adds another worker, and tests mean the latest one. The
 * lane holds at most 3 pending jobs, which the overflow test relies on.
 */
function createHost(options: ClientEngineOptions = {}) {
  const { workers, start } = fakeEngineWorkers()
  const host = new ClientEngineHost({ startWorker: start, ...options })
  const worker = () => {
    const last = workers.at(-1)
    if (!last) throw new Error('No worker was started.')
    return last
  }
  return { host, workers, worker, lane: host.createLane({ key: 'socket', maxPending: 3 }) }
}

/** Waits for all promises and returns their results, so that no rejection stays unhandled. */
const outcomes = async (work: Promise<unknown>[]) =>
  (await Promise.allSettled(work)).map((outcome) =>
    outcome.status === 'fulfilled' ? 'done' : (outcome.reason as Error).name,
  )

describe('the client engine', () => {
  // For the page variant, `startWorker` must be present with the value undefined. The host checks
  // whether the key exists, and starts its default worker if it doesn't.
  const engines = {
    'in a worker': () => {
      const { host, worker } = createHost()
      const finish = <Result>(work: Promise<Result>) =>
        worker()
          .deliver()
          .then(() => work)
      return { host, finish }
    },
    'on the page': () => ({
      host: new ClientEngineHost({ startWorker: undefined }),
      finish: <Result>(work: Promise<Result>) => work,
    }),
  }

  it.each(Object.entries(engines))('decodes messages and converts JSON %s', async (_name, create) => {
    const { host, finish } = create()
    const lane = host.createLane({ key: 'socket' })
    expect(await finish(lane.decodeRemote(pong))).toEqual({ ok: true, message: JSON.parse(pong) as unknown })
    expect(await finish(lane.decodeRemote('{"type":"pong"}'))).toEqual({ ok: false, error: 'invalid' })
    expect(await finish(lane.decodeDesktopFrame('{"type":"pong"}'))).toEqual({
      ok: true,
      frame: { kind: 'pong' },
    })
    expect(await finish(lane.decodeDesktopFrame('no JSON'))).toEqual({ ok: false, error: 'invalid' })
    expect(await finish(host.parseJson(longJson))).toEqual(JSON.parse(longJson))
    expect(await finish(host.stringifyJson({ b: [1, undefined], a: undefined }))).toBe('{"b":[1,null]}')
    const broken = host.parseJson('{')
    await expect(finish(broken)).rejects.toThrow(new SyntaxError('Invalid JSON'))
    // This needs no `finish`: the value is refused while its size is calculated, before a job
    // exists.
    await expect(host.stringifyJson({ run: () => 1 })).rejects.toThrow(UnsupportedJsonValueError)
    expect(host.retainedBytes).toBe(0)
  })
})

it('fails a lane whose queue overflows, and accepts no more work for it until it is renewed', async () => {
  const { host, lane, worker } = createHost()
  const onOverflow = vi.fn()
  lane.addOverflowListener(() => {
    throw new Error('a careless listener')
  })
  lane.addOverflowListener(onOverflow)
  // Jobs 1 to 3 fill the lane. Job 4 finds 3 pending, which fails the lane, so it and the three
  // before it get the overflow error. Job 5 then meets a closed lane and gets a different error.
  const held = [1, 2, 3, 4, 5].map(() => lane.decodeRemote(pong))
  const other = host.createLane({ key: 'other' }).decodeRemote(pong)
  expect(await outcomes(held)).toEqual([
    ...Array.from({ length: 4 }, () => 'ClientEngineOverflowError'),
    'ClientEngineUnavailableError',
  ])
  expect(onOverflow).toHaveBeenCalledOnce()
  await expect(lane.decodeRemote(pong)).rejects.toThrow('lane failed; resync required')

  lane.renew()
  // The three dropped jobs had already been posted, so they still count until the worker answers
  // them. Renewing the lane doesn't cancel them.
  expect(host.outstandingTransportCount).toBe(3)
  const renewed = lane.decodeRemote(pong)
  await worker().deliver()
  expect(await outcomes([other, renewed])).toEqual(['done', 'done'])
  expect([host.outstandingTransportCount, host.retainedBytes]).toEqual([0, 0])
})

it('rejects pending work with a different error if its lane was renewed, reset or replaced', async () => {
  const { host, lane } = createHost()
  const renewed = lane.decodeRemote(pong)
  lane.renew()
  const reset = lane.decodeRemote(pong)
  host.reset()
  const replaced = lane.decodeRemote(pong)
  host.createLane({ key: 'socket' })
  await expect(renewed).rejects.toThrow(ClientEngineSupersededError)
  await expect(reset).rejects.toThrow('Client engine reset')
  await expect(replaced).rejects.toThrow(ClientEngineDisposedError)
  await expect(lane.decodeRemote(pong)).rejects.toThrow(ClientEngineDisposedError)
})

it('parses small JSON on the page when the worker fails, and reopens lanes with the next worker', async () => {
  const { host, lane, workers, worker } = createHost()
  const work = [lane.decodeRemote(pong), host.parseJson('[1]'), host.parseJson(longJson)]
  worker().fail()
  const unavailable = 'ClientEngineUnavailableError'
  // When the worker fails, the page finishes the short text itself. The long one and the message
  // are rejected.
  expect(await outcomes(work)).toEqual([unavailable, 'done', unavailable])
  expect(await outcomes([lane.decodeRemote(pong), host.parseJson('[1]'), host.parseJson(longJson)])).toEqual([
    unavailable,
    'done',
    unavailable,
  ])
  expect([workers.length, worker().isTerminated, host.workerMode]).toEqual([1, true, 'unavailable'])

  await vi.advanceTimersByTimeAsync(250)
  expect([workers.length, host.workerMode]).toEqual([2, 'active'])
  // The lane works again without `renew()`, since a new worker reopens lanes that closed because
  // of a worker failure. A lane that failed by overflow would stay closed.
  const next = [lane.decodeRemote(pong), host.parseJson(longJson)]
  await worker().deliver()
  expect(await outcomes(next)).toEqual(['done', 'done'])
})

it('stops restarting a worker that never answers, but starts one for new work', async () => {
  const { host, workers, worker } = createHost()
  ignoreFailure(host.parseJson(longJson))
  for (let failure = 0; failure < 8; failure++) {
    worker().fail()
    await vi.advanceTimersByTimeAsync(10_000)
  }
  // The first worker and five automatic restarts make six. The last two rounds fail a worker that
  // has no successor.
  expect(workers).toHaveLength(6)
  const work = host.parseJson(longJson)
  expect(workers).toHaveLength(7)
  await worker().deliver()
  await expect(work).resolves.toEqual(JSON.parse(longJson))
})

it("doesn't restart a worker that has another protocol version", async () => {
  const { host, lane, workers, worker } = createHost()
  const work = lane.decodeRemote(pong)
  worker().say({ v: 3, type: 'protocol-mismatch', receivedV: 3 })
  await expect(work).rejects.toThrow(ClientEngineProtocolError)
  await vi.advanceTimersByTimeAsync(60_000)
  await expect(lane.decodeRemote(pong)).rejects.toThrow(ClientEngineUnavailableError)
  expect(await host.parseJson('[1]')).toEqual([1])
  expect([workers.length, host.workerMode]).toEqual([1, 'unavailable'])
})

it('fails work that gets no answer, and later stops the worker', async () => {
  const { host, lane, worker } = createHost()
  const work = lane.decodeRemote(pong)
  const small = host.parseJson('[1]')
  // The expectation is attached before the clock moves, so that the rejection already has a
  // handler when it happens.
  const onTimeout = expect(work).rejects.toThrow(ClientEngineTimeoutError)
  await vi.advanceTimersByTimeAsync(10_000)
  await onTimeout
  expect(await small).toEqual([1])
  // Both jobs are settled for their callers, but the worker never answered them, so both are still
  // owed. Another 10 seconds without an answer count as a hung worker, which is stopped, and the
  // debt is cleared.
  expect(host.outstandingTransportCount).toBe(2)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(worker().isTerminated).toBe(true)
  expect(host.retainedBytes).toBe(0)
})

it('fails a lane whose work waits too long for its turn', async () => {
  const { host } = createHost()
  const lane = host.createLane({ key: 'slow', inFlight: 1, maxAgeMs: 1000 })
  // Only the first job is posted, as `inFlight` is 1. The second reaches the age limit after 1,000
  // ms, and the whole lane fails with it, including the posted job. The answer limit of 10,000 ms
  // plays no part.
  const work = outcomes([lane.decodeRemote(pong), lane.decodeRemote(pong)])
  await vi.advanceTimersByTimeAsync(1000)
  expect(await work).toEqual(['ClientEngineTimeoutError', 'ClientEngineTimeoutError'])
})

it('stops the worker if work that it never answered uses up the limit for pending work', async () => {
  const { host, lane, worker } = createHost({ maxPending: 3 })
  ignoreFailure(lane.decodeRemote(pong))
  ignoreFailure(lane.decodeRemote(pong))
  // Renewing turns two pending jobs into two owed ones. The next job makes 1 pending and 2 owed,
  // which reaches the limit of 3. Since pending work alone is below the limit, the worker is
  // blamed and stopped.
  lane.renew()
  ignoreFailure(lane.decodeRemote(pong))
  await expect(lane.decodeRemote(pong)).rejects.toThrow(
    'engine retained-work count exhausted by unconsumed posted work; retiring worker',
  )
  expect(worker().isTerminated).toBe(true)

  // Here both jobs are still pending and nothing is owed, so the backlog is real. The lane that
  // asks for more fails, although it is empty, and the worker is kept.
  const busy = createHost({ maxPending: 2 })
  ignoreFailure(busy.host.decodeRemote(pong))
  ignoreFailure(busy.host.decodeRemote(pong))
  await expect(busy.lane.decodeRemote(pong)).rejects.toThrow(new ClientEngineOverflowError('engine backlog'))
  expect(busy.worker().isTerminated).toBe(false)
  expect(host.retainedBytes).toBe(0)
})

it("alternates between lanes with waiting work, so that a busy one doesn't delay the others", async () => {
  // With one job in flight, each answer makes the host choose the next lane. The lanes are the
  // auxiliary one (0), `socket` (1), `busy` (2) and `quiet` (3). After `busy 1` the search
  // continues at 3, so `quiet` goes before `busy 2`.
  const { host, worker } = createHost({ maxInFlight: 1 })
  const busy = host.createLane({ key: 'busy' })
  const quiet = host.createLane({ key: 'quiet' })
  const finished: string[] = []
  for (const name of ['busy 1', 'busy 2', 'busy 3'])
    void busy.decodeRemote(pong).then(() => finished.push(name))
  void quiet.decodeRemote(pong).then(() => finished.push('quiet'))
  for (let answers = 0; answers < 4; answers++) await worker().deliver()
  expect(finished).toEqual(['busy 1', 'quiet', 'busy 2', 'busy 3'])
})
