/*
 * Feeds a relay through an in-memory socket under fake timers and checks what it reports for the
 * page. Before each test a new relay is told to connect, which makes it open the socket that the
 * test then controls. `emit` numbers events and hands them to the socket, while `delivered` lets
 * the flush delay pass and reduces all reports so far to sequence numbers and frame kinds. The
 * last test exercises a `FrameBacklog` directly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestSocket, type TestSocket } from '../testSocket.ts'
import { FrameBacklog } from './FrameBacklog.ts'
import { LoopbackSocketRelay } from './LoopbackSocketRelay.ts'
import type { LoopbackWorkerReport } from './workerProtocol.ts'

let socket: TestSocket
let reports: LoopbackWorkerReport[]
let relay: LoopbackSocketRelay
let seq: number

beforeEach(() => {
  vi.useFakeTimers()
  reports = []
  seq = 0
  relay = new LoopbackSocketRelay(
    (url) => (socket = createTestSocket(url)),
    (report) => reports.push(report),
  )
  // Connecting calls the socket factory synchronously, so `socket` is set before the first `emit`.
  relay.take({ v: 1, socketId: 1, type: 'connect', url: 'ws://localhost' })
})
afterEach(() => void vi.useRealTimers())

const emit = (event: object, more = {}) => socket.receive({ type: 'event', seq: ++seq, event, ...more })
function delivered() {
  vi.advanceTimersByTime(8)
  const frames = reports.flatMap((report) => (report.type === 'frames' ? report.frames : []))
  return frames.map((frame) => (frame.kind === 'event' ? frame.seq : frame.kind))
}

const usage = (providerId: string) => ({ type: 'provider-usage', snapshot: { providerId } })
const state = (more = {}) => ({
  type: 'thread-state',
  threadId: 't',
  status: 'idle',
  attention: 'none',
  ...more,
})

// Sequence numbers start at 1, so usage of a, b, a arrives as 1, 2, 3, and the third replaces the
// first. A gap taken for a loss would show up as `resync-required`.
it.each([
  ['the latest usage of each provider', [usage('a'), usage('b'), usage('a')], [2, 3]],
  ['only the last of several equal states', [state(), state()], [2]],
  ['an error separately', [state({ errorMessage: 'no' }), state()], [1, 2]],
  ['all states that differ', [state({ status: 'working' }), state()], [1, 2]],
  ['no empty events', [{ type: 'thread-runtime-events-multi', batches: [{ events: [] }] }, state()], [2]],
  ['events in an unknown format', [{ type: 'provider-usage' }, { type: 'thread-runtime-events' }], [1, 2]],
])('delivers %s, and reports no events as lost', (_what, events, kept) => {
  for (const event of events) emit(event)
  expect(delivered()).toEqual(kept)
})

it('delivers an empty event if it names threads whose events were omitted', () => {
  emit({ type: 'thread-runtime-events', events: [] }, { omittedRuntimeThreadIds: ['t'] })
  expect(delivered()).toEqual([1])
})

it('requests a resync when a sequence number is missing, even the first one', () => {
  // Sends `ready` with 0 and leaves `seq` at 1, so the next event is 2 and number 1 is missing.
  socket.receive({ type: 'ready', seq: seq++ })
  emit(usage('a'))
  expect(delivered()).toEqual(['ready', 'resync-required', 2])
})

it('delivers a pong at once, after the frames that arrived before it', () => {
  emit(state())
  socket.receive({ type: 'pong' })
  expect(reports).toMatchObject([{ frames: [{ seq: 1 }, { kind: 'pong' }] }])
})

it.each([
  ['its own socket makes room', 1, false],
  ['another socket makes no room', 2, true],
])('an acknowledgement for %s in a full queue', (_case, socketId, overflows) => {
  // These equal states merge into one frame, but the relay counts 4096 texts until batch 1 is
  // acknowledged.
  while (seq < 4096) emit(state())
  delivered()
  relay.take({ v: 1, socketId, type: 'ack', batchId: 1 })
  emit(state())
  expect(socket.isClosed).toBe(overflows)
  expect(reports.at(-1)?.type).toBe(overflows ? 'overflow' : 'frames')
})

it('handles many frames in short slices, and pongs first', async () => {
  const routed: string[] = []
  const backlog = new FrameBacklog(({ kind }) => {
    routed.push(kind)
    vi.advanceTimersByTime(5)
  })
  const acknowledge = vi.fn()
  backlog.add(
    [...Array.from({ length: 10 }, () => ({ kind: 'ready' as const })), { kind: 'pong' }],
    acknowledge,
  )
  // Each routed frame takes 5 ms of fake time, so eight of the eleven are still waiting here.
  expect(routed).toEqual(['pong', 'ready', 'ready'])
  expect(acknowledge).not.toHaveBeenCalled()
  backlog.clear()
  await vi.runAllTimersAsync()
  expect(routed).toHaveLength(3)
  expect(acknowledge).toHaveBeenCalledOnce()
})
