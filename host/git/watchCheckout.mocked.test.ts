/*
 * Calls the filter that `watchCheckout` gives to chokidar directly, because whether the system
 * reports another spelling of a deleted name depends on the platform. The mock still runs the real
 * `watch` and only records its arguments.
 */
import type * as chokidar from 'chokidar'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { testRepository } from './testRepository.ts'
import { watchCheckout } from './watchCheckout.ts'

const watch = vi.hoisted(() => vi.fn<typeof chokidar.watch>())

vi.mock('chokidar', async (original) => {
  const real = await original<typeof chokidar>()
  return { ...real, watch: watch.mockImplementation(real.watch) }
})

it('notices a deleted file even if the system spells its name differently', async () => {
  const folder = testRepository({ 'Müller.txt': '1\n' })
  const checkout = await watchCheckout(folder.path, {
    withBranches: false,
    ignoredFolders: () => Promise.resolve([]),
    changed: () => undefined,
    failed: () => undefined,
  })
  await checkout.complete
  const isIgnored = watch.mock.calls[0]![1]!.ignored as (path: string) => boolean
  // The first two must match the name seen during the scan. The third was never seen and doesn't
  // exist, so it is ignored.
  const gone = ['müller.txt', 'Müller.txt'.normalize('NFD'), 'sedA1b2C3']
  expect(gone.map((name) => isIgnored(join(folder.path, name)))).toEqual([false, false, true])
  await checkout.close()
})
