import { expect, it } from 'vitest'
import { isRemoteSessionExpiredClose, ReconnectBackoff } from './timings.ts'

it('increases the reconnect delay up to the maximum, and resets it once connected', () => {
  const backoff = new ReconnectBackoff()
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
  ['the code for a policy violation', 1008, 'whatever', true],
  ['the text for an expired session', 1000, 'Remote access session expired', true],
  ['a similar text', 1000, 'Remote access session expired.', false],
  ['neither code nor text', undefined, undefined, false],
])('a session has expired if its connection closes with %s: $3', (_name, code, reason, expired) => {
  expect(isRemoteSessionExpiredClose(code, reason)).toBe(expired)
})
