/*
 * Runs the metadata cache against an in-memory IndexedDB and a stubbed `localStorage`. Tests
 * usually write through one cache and check the result through a newly opened one, which has
 * nothing in memory and must ask the database. Spies on `put` and `Date.now` simulate a failing
 * database, count writes and move time forward.
 */
import { IDBFactory, IDBObjectStore } from 'fake-indexeddb'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { testThread } from '../app/testStore.ts'
import { putMetadataRecord } from './metadataDatabase.ts'
import { RendererMetadataCache } from './rendererMetadataCache.ts'
import { textFingerprint } from './textFingerprint.ts'

const KEY = 'quorvane-app-v2'
/**
 * The cache stores only values whose `state` is an object, and each call creates a new state, so
 * two equal records aren't skipped as the same one.
 */
const record = (name: string) => ({ state: { name }, version: 5 })
let legacy: Map<string, string>

beforeEach(() => {
  legacy = new Map()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => legacy.get(key) ?? null,
    removeItem: (key: string) => legacy.delete(key),
  })
  // `sharedDatabase` is declared further down, which works because this callback runs only after
  // the module has been evaluated.
  vi.stubGlobal('indexedDB', sharedDatabase)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** Shared by all tests, because the module caches its connection. Each test uses its own keys. */
const sharedDatabase = new IDBFactory()

/**
 * Each call stands for a new window: the caches share the database, but not their entries in
 * memory.
 */
function openCache(options = {}) {
  const reports: string[] = []
  const cache = new RendererMetadataCache({
    reportError: (error) => reports.push((error as Error).message),
    ...options,
  })
  return { cache, reports }
}

it('stores the last of several quick writes for the next window', async () => {
  const { cache } = openCache()
  // The worker starts in a microtask, after all three calls. By then "b" has replaced "a" in the
  // queue and "c" has replaced "b". Replaced writes are answered too, so `Promise.all` doesn't
  // hang.
  await Promise.all(['a', 'b', 'c'].map((name) => cache.write('burst', record(name))))
  expect(await openCache().cache.read('burst')).toEqual(record('c'))
})

it("doesn't overwrite another window's newer record until this window saves again", async () => {
  const [one, other] = [openCache().cache, openCache().cache]
  await one.write('shared', record('one'))
  // This cache hasn't read the key, so it still expects revision 0 and its write is turned down as
  // stale. The answer gives it the current revision, with which its next write succeeds.
  await other.write('shared', record('other'))
  expect(await openCache().cache.read('shared')).toEqual(record('one'))
  await other.write('shared', record('other again'))
  expect(await openCache().cache.read('shared')).toEqual(record('other again'))
})

it('tries to write again some time after the database has failed', async () => {
  const { cache, reports } = openCache()
  // Only the first `put` throws. The write of "b" is lost because of the pause that follows, not
  // because of a second failure.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new Error('Connection lost.')
  })
  await cache.write('lost', record('a'))
  await cache.write('lost', record('b'))
  expect(await openCache().cache.read('lost')).toBeUndefined()
  // The pause lasts 60,000 ms from the failure and ends exactly at that time, so the present plus
  // 60,000 ms is late enough.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  await cache.write('lost', record('c'))
  expect(await openCache().cache.read('lost')).toEqual(record('c'))
  expect(reports).toEqual(['Connection lost.'])
})

it('drops a pending write when the record is removed', async () => {
  const { cache } = openCache()
  await cache.write('removed', record('old'))
  // The removal takes the queued write out of the queue and answers it as superseded, so "new" is
  // never stored.
  await Promise.all([cache.write('removed', record('new')), cache.remove('removed')])
  expect(await openCache().cache.read('removed')).toBeUndefined()
})

it('never reads or changes a record of a newer client version', async () => {
  await openCache().cache.write('newer', record('ours'))
  await setFormatVersion('newer', 2)
  const { cache } = openCache()
  expect(await cache.read('newer')).toBeUndefined()
  await cache.write('newer', record('mine'))
  await cache.remove('newer')
  // Calls the database layer directly, past the `isPreserved` flag of the cache, to check that it
  // refuses the write by itself.
  const outcome = await putMetadataRecord({
    key: 'newer',
    value: record('x'),
    bytes: 1,
    expectedRevision: 1,
    maxTotalBytes: 1e9,
    droppedThreadCount: 0,
  })
  expect(outcome).toEqual({ kind: 'preserved' })
})

describe('records of earlier versions', () => {
  it('are moved from localStorage into the database', async () => {
    legacy.set(KEY, JSON.stringify(record('legacy')))
    const { cache } = openCache()
    expect(await cache.read(KEY)).toEqual(record('legacy'))
    // `read` doesn't wait for the move. The old text goes only once the database has committed the
    // record.
    await vi.waitFor(() => expect(legacy.size).toBe(0))
    expect(await openCache().cache.read(KEY)).toEqual(record('legacy'))
  })

  it('are used if there is no database, which is reported only once', async () => {
    vi.stubGlobal('indexedDB', undefined)
    legacy.set('no-database', JSON.stringify(record('legacy')))
    const { cache, reports } = openCache()
    expect(await cache.read('no-database')).toEqual(record('legacy'))
    await cache.write('no-database', record('new'))
    // `write` updates the memory before it checks for a database, so the new value is returned
    // although it was never stored.
    expect(await cache.read('no-database')).toEqual(record('new'))
    expect(reports).toEqual(['IndexedDB is not available.'])
  })
})

it("omits threads that aren't shown in a pane if a record is too large", async () => {
  const { cache, reports } = openCache({ maxRecordBytes: 4000 })
  const threads = Array.from({ length: 40 }, (_, index) => testThread(`t${index}`))
  const state = { view: { kind: 'thread', panes: ['t39'] }, threads }
  await cache.write('large', { state, version: 5 })
  const stored = (await openCache().cache.read('large')) as { state: { threads: { id: string }[] } }
  const ids = stored.state.threads.map(({ id }) => id)
  expect(ids.length).toBeLessThan(40)
  expect(ids).toContain('t39')

  await cache.write('large', { state: { text: 'x'.repeat(4000) }, version: 5 })
  let measured = 0
  // The getter counts how often the state is measured. A refused state is remembered by identity,
  // so the second write of the same object is skipped before measuring.
  const endless = {
    get text() {
      measured += 1
      return 'y'.repeat(4000)
    },
  }
  await cache.write('large', { state: endless, version: 5 })
  await cache.write('large', { state: endless, version: 5 })
  expect(measured).toBe(1)
  // Both oversized states are refused, but each kind of problem is reported once per record.
  expect(reports).toHaveLength(1)
})

it('waits after writing a large record, then writes only the latest version', async () => {
  const puts = vi.spyOn(IDBObjectStore.prototype, 'put')
  const { cache } = openCache()
  const large = (count: number) => ({ state: { text: 'x'.repeat(2_000_000), count }, version: 5 })
  // About 2,000,000 bytes at 10,000 bytes per ms make the worker rest for some 200 ms, long enough
  // for the three writes below to queue up and replace each other.
  await cache.write('often', large(0))
  for (const count of [1, 2, 3]) {
    void cache.write('often', large(count))
    await new Promise((resolve) => setTimeout(resolve))
  }
  expect(puts).toHaveBeenCalledTimes(1)
  await vi.waitFor(async () => expect(await openCache().cache.read('often')).toEqual(large(3)))
  expect(puts).toHaveBeenCalledTimes(2)
})

it('computes the same text fingerprints as older versions', () => {
  // Fingerprints are stored with moved records and compared with the text in `localStorage`. If
  // the algorithm changed, old text would no longer match and would stay there.
  expect(textFingerprint('abc')).toBe('3:1a47e90b:b873285')
})

/**
 * Needs a record that is already stored under the key, since it opens the existing database and
 * changes one field.
 */
function setFormatVersion(key: string, formatVersion: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open('quorvane-renderer-cache')
    opening.onerror = () => reject(opening.error ?? new Error('open'))
    opening.onsuccess = () => {
      const transaction = opening.result.transaction('records', 'readwrite')
      const records = transaction.objectStore('records')
      const read = records.get(key)
      read.onsuccess = () => records.put({ ...(read.result as object), formatVersion })
      // Waits for the whole transaction, not just the `put`, so that the change is committed
      // before the test goes on.
      transaction.oncomplete = () => {
        opening.result.close()
        resolve()
      }
    }
  })
}
