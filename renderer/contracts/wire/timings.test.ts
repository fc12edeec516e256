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
  ['a policy violation for any reason', 1008, 'whatever', true],
  ['the exact reason', 1000, 'Remote access session expired', true],
  ['a similar reason', 1000, 'Remote access session expired.', false],
  ['a close without code and reason', undefined, undefined, false],
])(
  'detects whether a session has expired when the connection closes with %s',
  (_name, code, reason, expired) => {
    expect(isRemoteSessionExpiredClose(code, reason)).toBe(expired)
  },
)
