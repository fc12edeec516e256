/*
 * Fills a thread beyond its memory budget, waits until compaction has dropped the oldest messages,
 * then loads them again and checks that later compaction leaves them in place.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ensureThreadHistoryHydrated } from '../hydration.ts'
import { loadOlderRuntimeHistory } from '../loadOlderRuntimeHistory.ts'
import { completed, said, shownItems, started, TestThreadHost } from '../../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../../testWindow.ts'

afterEach(closeTestWindow)

it('removes old items from memory, and loads them again when the user scrolls back', async () => {
  const host = new TestThreadHost('t1', { status: 'idle' })
  openTestWindow(host)
  // The null cursor says that this page reaches the beginning, so one read brings everything back.
  const page = vi.fn(async () => ({ items: host.items, nextCursor: null }))
  vi.stubGlobal('quorvane', { dbGetThreadRuntimeItemsPage: page })
  vi.stubGlobal('quorvaneHost', {})
  await Promise.all([ensureThreadHistoryHydrated('t1'), settle()])

  const ids = ['a1', 'a2', 'a3', 'a4', 'a5', 'a6']
  for (const id of ids) {
    // Each character takes two bytes, so four of these messages fit the memory budget of a history.
    host.emit(started(id), said(id, 'x'.repeat(1_000_000)), completed(id))
    await settle(50)
  }
  const shown = () => shownItems().map(({ id }) => id)
  expect(shown()).toEqual(ids)
  // The plan item stays unfinished during the long wait and is completed only afterwards.
  host.emit({ type: 'turn.completed', state: 'completed' }, started('note', 'plan'))
  await settle(6_000)
  host.emit(completed('note'))
  await settle()
  expect(shown()).toEqual(['a3', 'a4', 'a5', 'a6', 'note'])

  const older = loadOlderRuntimeHistory('t1')
  await settle(10)
  expect(await older).toBe(true)
  expect(shown()).toEqual([...ids, 'note'])
  await settle(60_000)
  // A new item gives compaction another reason to run. `a1` and `a2`, about 4,000,000 bytes
  // together, stay because items loaded by scrolling back have their own budget.
  host.emit(started('b1'))
  await settle(60_000)
  expect(shown()).toEqual([...ids, 'note', 'b1'])
})
