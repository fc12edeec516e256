/*
 * Forces a garbage collection while a time limit is running, and checks that it still aborts once.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, it, vi } from 'vitest'
import { withTimeLimit } from './withTimeLimit.ts'

it('keeps the time limit when Node collects garbage', async () => {
  setFlagsFromString('--expose-gc')
  // The flag has no effect on the existing global object, so `gc` is taken from a new context.
  const collectGarbage = runInNewContext('gc') as () => void
  const onAbort = vi.fn()
  withTimeLimit(new AbortController().signal, 300).addEventListener('abort', onAbort)
  // Node only releases what was created in earlier tasks.
  await new Promise((resolve) => setTimeout(resolve, 50))
  collectGarbage()
  await expect.poll(() => onAbort.mock.calls.length, { timeout: 5000 }).toBe(1)
})
