/*
 * Stashes one edit of a file, commits another edit of the same line, and then hands the stash over
 * as a client would. With no merge under way and no threads, the waiting loop soon restores the
 * stash, runs into the conflict and publishes a single event that names the kept stash.
 */
import type * as Timers from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { HostContext } from '../hostContext.ts'
import { openStore } from '../store/openStore.ts'
import { stashChanges } from './stash.ts'
import { hostForFolders, testRepository } from './testRepository.ts'
import { createWaitingStashes } from './waitingStashes.ts'

vi.mock('node:timers/promises', async (original) => {
  const timers = await original<typeof Timers>()
  // Skips the 2.5 seconds between looks. The delay, passed first, merely becomes the value that
  // `setImmediate` resolves to, so both quiet looks follow at once.
  return { ...timers, setTimeout: timers.setImmediate }
})

hostForFolders()

it('tells clients when stashed changes conflict with a merge that was finished elsewhere', async () => {
  const folder = testRepository({ a: '1\n' })
  folder.write({ a: 'mine\n' })
  const stash = await stashChanges(folder.path, 'Changes before merging main')
  folder.write({ a: 'merged\n' })
  folder.git('commit', '--quiet', '--all', '--message=merged')

  const store = openStore(':memory:')
  const publish = vi.fn()
  const host = {
    store,
    catalog: { threads: () => [] },
    events: { publish },
    signals: { filesChanged: vi.fn() },
  }
  const waiting = createWaitingStashes({ ...host, log: vi.fn() } as unknown as HostContext)
  onTestFinished(() => {
    waiting.close()
    store.close()
  })
  waiting.add(folder.location, stash!)
  await vi.waitFor(() => expect(publish).toHaveBeenCalled())
  const told = {
    type: 'stash-kept',
    folder: folder.path,
    reapplyConflicting: true,
    keptStash: stash,
  }
  expect(publish.mock.calls).toEqual([[told]])
})
