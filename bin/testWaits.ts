import { vi } from 'vitest'

// Raise the timeout of `vi.waitFor` and `vi.waitUntil`. Their default of a second is too short on a busy
// machine, and unlike for `expect.poll`, no setting changes it.
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options) => waitFor(callback, patiently(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options))

function patiently(options?: Parameters<typeof waitFor>[1]) {
  return typeof options === 'number' ? options : { timeout: 30_000, ...options }
}
