import { aroundAll, vi } from 'vitest'
import { endLeftovers } from '../host/testing/leftovers.ts'

// Not `afterAll`: one of those that throws keeps the others from running.
aroundAll(async (runFile) => {
  process.on('unhandledRejection', fail)
  try {
    await runFile()
  } finally {
    // Some files share a worker, and the next wants the real ones.
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await endLeftovers()
    process.off('unhandledRejection', fail)
  }
})

/** Logic tests run in Node, which has no unhandled-rejection crash screen: keep them as strict as the page. */
function fail(reason: unknown) {
  throw reason
}
