/*
 * Makes the file watcher fail at the start, so that the checkout falls back to reading the status
 * every 10 seconds. Fake timers drive these reads, and `told` returns the kinds of changes from 30
 * seconds of them.
 */
import { expect, it, vi } from 'vitest'
import type { GitStatusEntry } from '../../renderer/contracts/records/git/gitStatus.ts'
import { type CheckoutNews, WatchedCheckout } from './watchedCheckout.ts'

it("polls a checkout that the system can't watch, and reports only new changes", async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let totalInsertions = 0
  let changes: CheckoutNews['changes'][] = []
  const checkout: WatchedCheckout = new WatchedCheckout(
    { projectId: 'p', folder: '/nowhere' },
    {
      log: () => undefined,
      ignoredFolders: () => Promise.reject(new Error('System limit for number of file watchers reached')),
      readStatus: async () => ({ isRepo: true, totalInsertions }) as GitStatusEntry,
      async tell(news) {
        // Each read is compared with this status, so it has to be stored for an unchanged one to
        // count as no news.
        checkout.status = news.status
        changes.push(news.changes)
      },
    },
  )
  const told = async () => {
    changes = []
    await vi.advanceTimersByTimeAsync(30_000)
    return changes.flatMap((kinds) => [...kinds])
  }
  // Drains the first read, which reports `branches` in any case.
  await told()
  totalInsertions = 1
  expect(await told()).toEqual(['files', 'git'])
  expect(await told()).toEqual([])
  await checkout.close()
  await told()
  expect(changes).toEqual([])
  vi.useRealTimers()
})
