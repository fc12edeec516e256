import { aroundAll, vi } from 'vitest'
import { endLeftovers } from '../host/testing/leftovers.ts'

// Use `aroundAll`, because if one `afterAll` callback throws, the others don't run.
aroundAll(async (runFile) => {
  process.on('unhandledRejection', fail)
  try {
    await runFile()
  } finally {
    // Some test files share a worker, and the next file expects the real timers and variables.
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await endLeftovers()
    process.off('unhandledRejection', fail)
  }
})

/**
 * Makes unhandled rejections fail the tests, because the client shows each of them to the user as an error.
 */
function fail(reason: unknown) {
  throw reason
}
