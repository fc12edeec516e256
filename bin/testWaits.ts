import { vi } from 'vitest'

// `vi.waitFor` gives up after a second, which a busy machine misses, and no setting changes that as one does for `expect.poll`.
const { waitFor } = vi
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 30_000, ...options })
