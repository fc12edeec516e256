/*
 * Checks what a lease from `retainThreadHistory` does for a thread's history: loading it, catching
 * up after a release, protecting it from eviction, and showing a stored copy until the host
 * answers. `show` takes a lease and compares the window with the host, so calling it is itself a
 * check that both agree. `TestThreadHost` supplies the history, and `settle` gives pending reads
 * and events time to finish.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { fillThreadPorts } from '../ports.ts'
import { said, shownItems, started, TestThreadHost, transcript } from '../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../testWindow.ts'
import { evictUnusedHistories } from './memory/evictUnusedHistories.ts'
import { retainThreadHistory, type ThreadHistoryLease } from './retainThreadHistory.ts'

let host: TestThreadHost
let leases: ThreadHistoryLease[]
beforeEach(() => {
  leases = []
  host = new TestThreadHost('t1', { status: 'working' })
  openTestWindow(host, false)
  host.record(started('a1'), said('a1', 'one '))
})
afterEach(() => {
  // Some tests have already released their lease, so this relies on `release` being idempotent.
  for (const lease of leases) lease.release()
  closeTestWindow()
})

async function show() {
  const lease = retainThreadHistory('t1')
  leases.push(lease)
  await settle()
  expect(await lease.ready).toBe(true)
  expect(transcript(shownItems())).toEqual(transcript(host.items))
  return lease
}

it('updates a thread that is shown again after a while', async () => {
  const first = await show()
  first.release()
  await settle(1000)
  // These events are recorded but not sent, so the second `show` has to fetch them.
  host.record(said('a1', 'two '), started('a2'))
  await show()
})

it('keeps visible histories in memory, and reloads those that were removed', async () => {
  const lease = await show()
  const others = Array.from({ length: 12 }, (_, index) => `other${index}`)
  useAppStore.setState({
    threads: [host.thread, ...others.map((id) => testThread(id))],
    lastViewedAtByThreadId: { t1: 1, ...Object.fromEntries(others.map((id, index) => [id, index + 2])) },
  })
  const { applyRuntimeEvent } = useAppStore.getState()
  for (const id of others) applyRuntimeEvent(id, { ...started('a'), threadId: id })
  const loaded = () => Object.keys(useAppStore.getState().runtimeItemIdsByThread)

  // `t1` was viewed longest ago, so only its lease saves it here, and `other0` and `other1` go
  // instead. Once the lease is released, `t1` is the first to go.
  evictUnusedHistories()
  expect(loaded()).toEqual(['t1', ...others.slice(2)])
  lease.release()
  evictUnusedHistories()
  expect(loaded()).toEqual(others.slice(2))
  await show()
})

it('shows the history that the browser has stored until the host answers', async () => {
  const remote = new TestThreadHost('remote:k:thread:h1', { remoteServerId: 'k', remoteId: 'h1' })
  remote.record(started('a1'), said('a1', 'before the reload '))
  const kept = remote.snapshot()
  remote.record(said('a1', 'and after'))
  openTestWindow(remote)
  vi.stubGlobal('quorvane', { arch: 'web' })
  vi.stubGlobal('quorvaneHost', {})
  const store = vi.fn(async () => undefined)
  fillThreadPorts({ browserThreadSnapshots: { read: async () => kept, store, storeOlderPage: store } })

  leases.push(retainThreadHistory(remote.thread.id))
  // Halfway through the host's delay, only the stored copy can be on screen.
  await settle(remote.answerDelayMs / 2)
  const shown = () => shownItems(remote.thread.id).map(({ streams }) => streams.assistant_text)
  expect(shown()).toEqual(['before the reload '])
  await settle()
  expect(shown()).toEqual(['before the reload and after'])
  expect(store).toHaveBeenCalledWith(remote.snapshot())
})
