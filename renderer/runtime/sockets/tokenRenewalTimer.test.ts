/*
 * Checks when `TokenRenewalTimer` calls `renew`, using fake timers and expiries relative to the
 * fake clock. The async timer functions are needed because a retry is planned only after the
 * rejected promise has settled.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { TokenRenewalTimer } from './tokenRenewalTimer.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const minutes = 60_000
const inFuture = (ms: number) => new Date(Date.now() + ms).toISOString()

// The lead is the smaller of five minutes and half the lifetime, so a two-minute token is due
// after one minute.
it.each([
  ['a long-lived token five minutes ahead', 30 * 24 * 60 * minutes, 30 * 24 * 60 * minutes - 5 * minutes],
  ['a short-lived token after half its time', 2 * minutes, 1 * minutes],
])('renews %s', async (_name, lifetime, due) => {
  const renew = vi.fn().mockResolvedValue(false)
  new TokenRenewalTimer(renew).schedule(inFuture(lifetime))
  await vi.advanceTimersByTimeAsync(due - 1)
  expect(renew).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(lifetime)
  // The renewal resolved, so it isn't retried, though no new expiry was scheduled.
  expect(renew).toHaveBeenCalledOnce()
})

it('retries a failed renewal while the token is valid', async () => {
  const renew = vi.fn().mockRejectedValue(new Error('out of reach'))
  new TokenRenewalTimer(renew).schedule(inFuture(2 * minutes))
  await vi.advanceTimersByTimeAsync(10 * minutes)
  // The attempts run at 60 s and 90 s. The next would fall at 120 s, which is the expiry itself,
  // so none is planned.
  expect(renew).toHaveBeenCalledTimes(2)
})

it.each([
  ['missing', undefined],
  ['invalid', 'soon'],
  ['in the past', new Date(0).toISOString()],
])('cancels the planned renewal when the new expiry is %s', async (_case, expiry) => {
  const renew = vi.fn()
  const timer = new TokenRenewalTimer(renew)
  timer.schedule(inFuture(2 * minutes))
  // Missing and invalid expiries both parse to NaN, which fails the `remaining > 0` check just as
  // a past time does.
  timer.schedule(expiry)
  await vi.advanceTimersByTimeAsync(10 * minutes)
  expect(renew).not.toHaveBeenCalled()
})
