/*
 * Runs the recent history cache against an in-memory IndexedDB. Each test gets an empty database
 * and a newly imported module, so neither stored records nor the module's remembered keys and
 * connection carry over. Tests go through the `write` and `read` helpers, and open the database
 * directly where they need to close it, watch it or alter a record.
 */
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, it, vi } from 'vitest'
import type { CachedHistory } from '../../runtime/client/history.ts'
import { RECENT_HISTORY } from '../limits.ts'
import type * as RecentHistoryCache from './recentHistoryCache.ts'

let cache: typeof RecentHistoryCache
beforeEach(async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  // Import a new instance, because each window has its own database connection.
  vi.resetModules()
  cache = await import('./recentHistoryCache.ts')
})

const now = () => true
const historyOf = (text: string, items = 1): CachedHistory => ({
  revision: 'r1',
  runtimeItems: Array.from({ length: items }, (_, index) => ({
    id: `i${index}`,
    type: 'assistant_message',
    state: 'completed',
    payload: {},
    streams: { assistant_text: text },
  })),
  runtimeNextCursor: null,
  completedTurns: [],
  completedTurnsNextCursor: null,
  contextUsage: null,
})
const write = (threadId: string, history: CachedHistory, isCurrent = now) =>
  cache.writeRecentHistory('host', threadId, history, isCurrent)
const read = (threadId: string, host = 'host') => cache.readRecentHistory(host, threadId)

it('keeps the histories of each host apart', async () => {
  await write('t1', historyOf('mine'))
  expect(await read('t1')).toEqual(historyOf('mine'))
  expect(await read('t1', 'other')).toBeUndefined()
  // The write is no longer current, so it must return before it stores anything.
  await write('t2', historyOf('late'), () => false)
  expect(await read('t2')).toBeUndefined()
})

it('queries the database only for threads that may be stored', async () => {
  await write('t1', historyOf('mine'))
  const transactions = vi.spyOn(await cache.openRecentHistoryCache(), 'transaction')
  // The module learns the stored keys in the background after opening. Until then a miss still
  // starts a transaction, so repeat the read until one needs none.
  await vi.waitFor(async () => {
    transactions.mockClear()
    expect(await read('t2')).toBeUndefined()
    expect(transactions).not.toHaveBeenCalled()
  })
  expect(await read('t1')).toEqual(historyOf('mine'))
})

it('opens the database again after the browser has closed it', async () => {
  const database = await cache.openRecentHistoryCache()
  database.close()
  // Calling `close()` from script fires no close event, so run the handler by hand. It clears the
  // module's connection.
  database.onclose?.(new Event('close'))
  await write('t1', historyOf('mine'))
  expect(await read('t1')).toEqual(historyOf('mine'))
})

it('drops the oldest histories, and those that grew too long', async () => {
  // Leaves a tenth of the limit for the JSON around the text, so that each record is still small
  // enough to store.
  const half = historyOf('x'.repeat(RECENT_HISTORY.maxRecordBytes * 0.9))
  for (let count = 0; count < 10; count++) {
    // Gives each record its own `updatedAt`, from 0 to 9, because trimming goes by that order.
    // Here t0 and t1 are the oldest.
    vi.spyOn(Date, 'now').mockReturnValue(count)
    await write(`t${count}`, half)
  }
  const isKept = async (threadId: string) => (await read(threadId)) !== undefined
  expect(await Promise.all(['t0', 't1', 't2', 't9'].map(isKept))).toEqual([false, false, true, true])
  // One item too many makes the write delete the copy of t9 stored above instead of replacing it.
  await write('t9', historyOf('', RECENT_HISTORY.maxItems + 1))
  expect(await isKept('t9')).toBe(false)
  vi.restoreAllMocks()
})

it('ignores a record that was tampered with', async () => {
  await write('t1', historyOf('good'))
  const database = await cache.openRecentHistoryCache()
  const histories = database.transaction('histories', 'readwrite').objectStore('histories')
  const record = await new Promise<{ history: CachedHistory }>((resolve) => {
    const request = histories.openCursor()
    request.onsuccess = () => resolve(request.result?.value as never)
  })
  // Keeps the old `bytes`, while the new text is 14 characters longer than "good". The read
  // compares both lengths and rejects the record.
  histories.put({ ...record, history: historyOf('longer than before') })
  expect(await read('t1')).toBeUndefined()
})

it('can open the database after another window had blocked it', async () => {
  vi.stubGlobal('indexedDB', {
    open: () => {
      // The microtask runs after the module has attached its handlers to the returned request.
      const request: { onblocked?: () => void } = {}
      queueMicrotask(() => request.onblocked?.())
      return request
    },
  })
  await expect(cache.openRecentHistoryCache()).rejects.toThrow('Recent history cache is blocked.')
  // The failed open must not be remembered, or this write would reuse the rejected connection.
  vi.stubGlobal('indexedDB', new IDBFactory())
  await write('t1', historyOf('again'))
  expect(await read('t1')).toBeDefined()
})
