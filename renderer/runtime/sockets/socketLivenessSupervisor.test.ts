/*
 * Drives the supervisor with fake timers and a fake socket that can only record pings. The helper
 * starts each test with an open socket, so the tests then move the clock, answer or withhold
 * pongs, or report failures, and read the callback order from `log`. The supervisor never closes a
 * socket itself, so the tests play the owner and call `endSocket` where a connection is lost.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { SocketHandle } from './directSocket.ts'
import { SocketLivenessSupervisor, type SocketLivenessOptions } from './socketLivenessSupervisor.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function createSocket() {
  const pings: string[] = []
  // Keeps only the id of each ping, which is what `acceptPong` needs to match an answer.
  const send = (text: string) => pings.push((JSON.parse(text) as { id: string }).id)
  return { socket: { send } as unknown as SocketHandle, pings }
}

/** Supervises an open socket. `log` records the callbacks that the supervisor called. */
function watchOpenSocket(options: Partial<SocketLivenessOptions> = {}) {
  const log: string[] = []
  const supervisor = new SocketLivenessSupervisor({
    maxLocalAttempts: 3,
    onRetry: () => log.push('retry'),
    onDead: () => log.push('dead'),
    ...options,
  })
  const { socket, pings } = createSocket()
  supervisor.beginConnect(socket)
  supervisor.markOpen()
  return { supervisor, pings, log }
}

it("declares a socket dead if it doesn't open in time", () => {
  const { supervisor, log } = watchOpenSocket()
  supervisor.beginConnect(createSocket().socket)
  vi.advanceTimersByTime(9_999)
  expect(log).toEqual([])
  vi.advanceTimersByTime(1)
  expect(log).toEqual(['dead'])
})

it('pings an open socket, and declares it dead if no answer arrives', () => {
  const { supervisor, pings, log } = watchOpenSocket()
  vi.advanceTimersByTime(15_000)
  expect([supervisor.acceptPong('another'), supervisor.acceptPong(undefined)]).toEqual([false, false])
  expect(supervisor.acceptPong(pings[0])).toBe(true)
  // The second ping leaves at 30 s, and its 5 s timeout ends at 35 s, so this stops 1 ms short.
  vi.advanceTimersByTime(15_000 + 4_999)
  expect([pings.length, log]).toEqual([2, []])
  vi.advanceTimersByTime(1)
  expect(log).toEqual(['dead'])
})

it('waits longer while the host sends data or the page was suspended, but not forever', () => {
  const { supervisor, log } = watchOpenSocket()
  vi.advanceTimersByTime(16_000)
  // This activity at 16 s falls within the window that the ping opened at 15 s, so the expiry at
  // 20 s extends the wait.
  supervisor.noteActivity()
  vi.advanceTimersByTime(4_000)
  expect(log).toEqual([])
  for (let extension = 1; extension <= 3; extension++) {
    expect(log).toEqual([])
    // Moves the clock without running timers, so the next timeout appears 1.5 s late. The first
    // two rounds use up the remaining extensions, and the third ends in `dead`.
    vi.setSystemTime(Date.now() + 1500)
    vi.advanceTimersByTime(5_000)
  }
  expect(log).toEqual(['dead'])
})

it('gives up after two retries of a lost connection, and reports that once', () => {
  const onEscalate = vi.fn()
  const { supervisor, log } = watchOpenSocket({ retryDelayMs: 100, onEscalate })
  // The socket is open, so this failure must be that of an earlier one and is ignored.
  supervisor.noteTransportFailure()
  const fail = () => {
    supervisor.endSocket()
    supervisor.noteTransportFailure()
    // The second report of one loss must not count while a retry is pending. Once the limit is
    // reached no retry is pending, so it does count, but `onEscalate` runs only when the count
    // equals 3.
    supervisor.noteTransportFailure()
    vi.advanceTimersByTime(100)
  }
  for (let failure = 1; failure <= 5; failure++) fail()
  expect(log).toEqual(['retry', 'retry'])
  expect(onEscalate).toHaveBeenCalledOnce()

  // Opening a socket resets the failure count, so two more retries and a second escalation follow.
  supervisor.beginConnect(createSocket().socket)
  supervisor.markOpen()
  for (let failure = 1; failure <= 3; failure++) fail()
  expect(log).toHaveLength(4)
  expect(onEscalate).toHaveBeenCalledTimes(2)
})
