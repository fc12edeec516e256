/*
 * Compares the snapshot that the window stores for a reload with the transcript of the test host,
 * after each kind of change that causes a save: a turn that begins or ends, removed items, and a
 * hidden page. The stub keeps only the latest snapshot, so every check sees the last save.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { useAppStore } from '../../state/app/store.ts'
import { fillThreadPorts } from '../ports.ts'
import { completed, said, started, TestThreadHost, transcript } from '../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../testWindow.ts'
import { keepHistoriesForReload } from './keepHistoriesForReload.ts'
import { retainThreadHistory } from './retainThreadHistory.ts'

afterEach(closeTestWindow)

it('saves the history with each turn and when the page is hidden, without unconfirmed messages', async () => {
  const host = new TestThreadHost('remote:k:thread:h1', { remoteServerId: 'k', remoteId: 'h1' })
  host.record(started('a1'), said('a1', 'read '))
  openTestWindow(host)
  const page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  let kept: ThreadSnapshot | undefined
  const store = async (snapshot: ThreadSnapshot) => void (kept = snapshot)
  const storeOlderPage = async () => undefined
  fillThreadPorts({ browserThreadSnapshots: { read: async () => undefined, store, storeOlderPage } })
  const { id: threadId } = host.thread
  const isAsHostHas = () => expect(transcript(kept!.runtimeItems as never)).toEqual(transcript(host.items))

  const lease = retainThreadHistory(threadId)
  const stop = keepHistoriesForReload()
  await settle()
  // Waiting 1000 ms outlasts the 500 ms delay between a turn change and its save.
  host.emit({ type: 'turn.started' }, started('a2'))
  await settle(1000)
  isAsHostHas()
  host.emit(said('a2', 'live'), completed('a2'), { type: 'turn.completed', state: 'completed' })
  await settle(1000)
  isAsHostHas()

  // No turn begins or ends here, so the save has to come from the shorter list of items.
  host.emit({ type: 'runtime.truncated', itemId: 'a1', removedCompletedTurnAnchors: [] })
  await settle(1000)
  isAsHostHas()

  host.emit({ type: 'turn.started' }, started('a3'))
  await settle(1000)
  // This text arrives after the save for the new turn, so only hiding the page can store it.
  host.emit(said('a3', 'half'))
  await settle()
  useAppStore.getState().applyRuntimeEvents(threadId, [
    {
      type: 'item.started',
      threadId,
      itemId: 'u1',
      itemType: 'user_message',
      payload: { clientInputDelivery: 'uncertain' },
    },
  ])
  page.hidden = true
  page.dispatchEvent(new Event('visibilitychange'))
  // There is no wait before this check, because hiding the page saves at once. The host doesn't
  // have `u1`, so storing it would make the transcripts differ.
  isAsHostHas()
  stop()
  lease.release()
})
