/*
 * Drives `sendAndResolveOutcome` with a scripted `send`. The change and the later questions about
 * it go through the same function, so the order of the mocked answers matters. Fake timers run the
 * pauses between attempts and move the clock that deadlines are measured with.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sendAndResolveOutcome } from './sendAndResolveOutcome.ts'
import { hostUnreachableError, RemoteRequestError } from './errors.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** The host confirms that it has started on a change, and then becomes unreachable. */
function beginChange() {
  // The `Once` answer is used up first, so the change is confirmed and later questions fail until
  // a test sets another answer.
  const send = vi.fn<() => Promise<unknown>>().mockRejectedValue(hostUnreachableError())
  send.mockResolvedValueOnce({ operationId: 'commit' })
  const outcome = sendAndResolveOutcome({ send, patienceMs: 0, limitMs: 60_000 }, '/api/git/call', {
    mutation: true,
  })
  return { send, outcome: outcome.catch((error: unknown) => error) }
}

it('reports an unknown outcome if the connection is lost for good while the host makes a change', async () => {
  const { outcome } = beginChange()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await outcome).toMatchObject({ code: 'outcome_unknown', requestMayHaveCommitted: true })
})

it('gets the outcome of a change even if the device has slept meanwhile', async () => {
  const { send, outcome } = beginChange()
  await vi.advanceTimersByTimeAsync(10_000)
  // Moves the clock without running timers, as sleep does. The next failed question notices the
  // gap and extends its deadline by 30 seconds, or the 60-second limit would already have passed.
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  await vi.advanceTimersByTimeAsync(10_000)
  send.mockResolvedValue({ result: 'done' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(await outcome).toEqual({ result: 'done' })
})

it.each([
  ['repeats a request that the host would recognize as a duplicate', true],
  ['does not repeat a change that the host could make twice', false],
])('after a host restart, %s', async (_what, isDeduplicated) => {
  const lost = new RemoteRequestError('Lost.', 0, 'network', { requestPhase: 'dispatched' })
  const send = vi.fn<() => Promise<unknown>>().mockRejectedValueOnce(lost)
  // No time has passed, and 0 isn't above 0 + 1000, so the request may have arrived. Only
  // `isDeduplicated` then permits the third call.
  send.mockResolvedValueOnce({ knownForMs: 0 }).mockResolvedValueOnce('taken')
  const options = { mutation: true, isDeduplicated }
  const outcome = sendAndResolveOutcome({ send, patienceMs: 1000, limitMs: 1000 }, '/api/git/call', options)
  await expect(outcome.catch((error: unknown) => error)).resolves.toBe(isDeduplicated ? 'taken' : lost)
})

it('limits the retries of a change that never arrives while other requests succeed', async () => {
  const lost = new RemoteRequestError('Lost.', 0, 'network', { requestPhase: 'dispatched' })
  const send = vi.fn((path: string) =>
    path === '/api/git/call' ? Promise.reject(lost) : Promise.resolve({ neverCame: true }),
  )
  const outcome = sendAndResolveOutcome({ send, patienceMs: 10_000, limitMs: 1000 }, '/api/git/call', {
    mutation: true,
  })
  const ended = expect(outcome).rejects.toBe(lost)
  await vi.advanceTimersByTimeAsync(15_000)
  await ended
  // After the first call, a question and a repeat follow at 0, 1, up to 11 seconds, which exceeds
  // the patience of 10: 1 + 12 × 2 = 25 calls.
  expect(send.mock.calls.length).toBeLessThan(30)
})
