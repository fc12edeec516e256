import { vi } from 'vitest'

// By default these give up after a second, which is too short on a busy machine. Unlike for
// `expect.poll`, no setting changes that.
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options) => waitFor(callback, patiently(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options))

function patiently(options?: Parameters<typeof waitFor>[1]) {
  return typeof options === 'number' ? options : { timeout: 30_000, ...options }
}
