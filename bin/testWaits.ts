import { vi } from 'vitest'

// These give up after a second, which a busy machine misses, and no setting changes that as one does for `expect.poll`.
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options) => waitFor(callback, patiently(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options))

function patiently(options?: Parameters<typeof waitFor>[1]) {
  return typeof options === 'number' ? options : { timeout: 30_000, ...options }
}
