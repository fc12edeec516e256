/*
 * Checks the reconnect delays and the recognition of expired sessions. The delays are random, so
 * the tests compare them with bounds instead of exact values.
 */
import { expect, it } from 'vitest'
import { isRemoteSessionExpiredClose, ReconnectBackoff } from './timings.ts'

it('increases the reconnect delay up to the maximum, and resets it once connected', () => {
  const backoff = new ReconnectBackoff()
  // The ceiling for attempt 4 is 1000 * 2 ** 4 = 16,000. Attempt 5 would reach 32,000, so the
  // maximum of 20,000 applies from there on.
  const ceilings = [1000, 2000, 4000, 8000, 16_000, 20_000, 20_000]
  for (const ceiling of ceilings) {
    const delay = backoff.nextDelay()
    expect(delay).toBeGreaterThanOrEqual(ceiling / 2)
    expect(delay).toBeLessThanOrEqual(ceiling)
  }
  backoff.reset()
  expect(backoff.nextDelay()).toBeLessThanOrEqual(1000)
})

it.each([
  ['the code for a policy violation', 1008, 'whatever'],
  ['the text for an expired session', 1000, 'Remote access session expired'],
])('considers a session expired if its connection closes with %s', (_name, code, reason) => {
  expect(isRemoteSessionExpiredClose(code, reason)).toBe(true)
})

// The reason must match exactly, so one extra full stop is enough to fail. Missing arguments fall
// back to 0 and an empty text.
it.each([
  ['a text that is only similar to that for an expired session', 1000, 'Remote access session expired.'],
  ['neither code nor text', undefined, undefined],
])('considers a session still valid if its connection closes with %s', (_name, code, reason) => {
  expect(isRemoteSessionExpiredClose(code, reason)).toBe(false)
})
