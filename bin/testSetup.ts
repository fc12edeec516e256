import { aroundAll, vi } from 'vitest'
import { endLeftovers } from '../host/testing/leftovers.ts'

// Not `afterAll`: if one of those functions throws, the others don't run.
aroundAll(async (runFile) => {
  process.on('unhandledRejection', fail)
  try {
    await runFile()
  } finally {
    // Some files share a worker, and the next file expects the real timers and variables.
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await endLeftovers()
    process.off('unhandledRejection', fail)
  }
})

/** Makes unhandled rejections fail the tests, as the page shows its crash screen for them. */
function fail(reason: unknown) {
  throw reason
}
