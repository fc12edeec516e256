import { aroundAll } from 'vitest'
import { endLeftovers } from '../host/testing/leftovers.ts'

// Not `afterAll`: one of those that throws keeps the others from running.
aroundAll((runFile) => runFile().finally(endLeftovers))

// Logic tests run in Node, which has no unhandled-rejection crash screen: keep them as strict as the page.
process.on('unhandledRejection', (reason) => {
  throw reason
})
