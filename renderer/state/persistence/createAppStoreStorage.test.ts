/*
 * Tests the storage adapter of the app store against a host database kept in a map. The app state
 * is stored as separate `view` and `groupLayouts` records, which the adapter joins again on
 * reading, while other stores keep one record under their own name. `writes` lists each call to
 * the host, and `answer` lets a test delay or fail it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PersistedState } from '../app/types.ts'
import { createAppStoreStorage } from './createAppStoreStorage.ts'

/** The host database of a desktop window. Writes wait for `answer`. */
let records: Map<string, string>
let writes: string[]
let answer: Promise<unknown> | undefined

const APP = 'quorvane-app-v2'
const view = (projectId: string): PersistedState => ({ view: { kind: 'draft', projectId }, groupLayouts: {} })
/**
 * Waits for a timer, so promise callbacks that are already queued run first.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

beforeEach(() => {
  records = new Map()
  writes = []
  answer = undefined
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  openWindow('main')
})
afterEach(() => vi.unstubAllGlobals())

function openWindow(windowKind: string) {
  const host = {
    windowKind,
    dbGetState: async (key: string) => records.get(key) ?? null,
    dbSetState: async (key: string, text: string) => {
      // Recorded before the wait, so failed writes and removals count as well.
      writes.push(key)
      await answer
      if (text) records.set(key, text)
      else records.delete(key)
    },
  }
  vi.stubGlobal('quorvaneHost', host)
  vi.stubGlobal('quorvane', host)
}

it.each([
  ['nothing without stored records', {}, null],
  [
    'the home view if only layouts are stored',
    { groupLayouts: '{"g":{"panes":["t1"]}}' },
    { view: { kind: 'home' }, groupLayouts: { g: { panes: ['t1'] } } },
  ],
  [
    'the home view if the stored view is invalid',
    { view: '{"kind":', groupLayouts: '{}' },
    { view: { kind: 'home' }, groupLayouts: {} },
  ],
])('restores %s', async (_name, stored, state) => {
  records = new Map(Object.entries(stored))
  const read = await createAppStoreStorage().getItem(APP)
  // The records hold no version, so the adapter has to add 5 itself. An expected `null` stays
  // `null`.
  expect(read).toEqual(state && { state, version: 5 })
})

it('writes only the first and the last of many quick changes', async () => {
  const storage = createAppStoreStorage<PersistedState>()
  let release: (value?: unknown) => void = () => undefined
  answer = new Promise((resolve) => (release = resolve))
  const first = storage.setItem(APP, { state: view('first'), version: 5 })
  // Lets the first write reach the host, where `answer` holds it. The three changes then arrive
  // during that write, and only `last` is written after it, which makes two writes of `view`.
  await settled()
  const burst = ['a', 'b', 'last'].map((id) => storage.setItem(APP, { state: view(id), version: 5 }))
  release()
  await Promise.all([first, ...burst])
  expect(records.get('view')).toContain('last')
  expect(writes.filter((key) => key === 'view')).toHaveLength(2)
})

it("doesn't write back what it has just read, and repeats a failed write", async () => {
  records.set('view', JSON.stringify(view('p1').view))
  const storage = createAppStoreStorage<PersistedState>()
  const read = await storage.getItem(APP)
  // The envelope is new but holds the same state, so nothing is written.
  if (read) await storage.setItem(APP, { ...read })
  expect(writes).toEqual([])

  answer = Promise.reject(new Error('disk full'))
  // Handles the rejection early, so that Node doesn't report it before the host waits for this
  // promise.
  answer.catch(() => undefined)
  const changed = { state: view('p2'), version: 5 }
  await storage.setItem(APP, changed)
  answer = undefined
  // The same object is written again, because a failed write must not count as saved. The failed
  // call itself didn't reject.
  await storage.setItem(APP, changed)
  expect(records.get('view')).toContain('p2')
})

it('saves a view again after its record was removed', async () => {
  const storage = createAppStoreStorage<PersistedState>()
  const layouts = { g: { panes: ['t1'] } }
  await storage.setItem(APP, { state: { ...view('p1'), groupLayouts: layouts }, version: 5 })
  await storage.removeItem(APP)
  // Removal deletes the layouts but leaves the home view as a record.
  expect(Object.fromEntries(records)).toEqual({ view: '{"kind":"home"}' })
  // The contents equal those of the first save, so this works only if removal also forgets what
  // was last written.
  await storage.setItem(APP, { state: { ...view('p1'), groupLayouts: { ...layouts } }, version: 5 })
  expect(records.get('view')).toContain('p1')
  expect(records.get('groupLayouts')).toContain('t1')
})

it('moves the dock settings to their new name, and writes the same content only once', async () => {
  const envelope = { state: { collapsed: true }, version: 1 }
  records.set('embervale-thread-docks', JSON.stringify(envelope))
  const storage = createAppStoreStorage()
  expect(await storage.getItem('quorvane-thread-docks')).toEqual(envelope)
  expect(records.get('quorvane-thread-docks')).toBe(JSON.stringify(envelope))
  // Drops the write that copied the record to its new name, so only the two saves below are
  // counted. They pass separate objects with equal contents.
  writes = []
  await storage.setItem('quorvane-thread-docks', { state: { collapsed: false }, version: 1 })
  await storage.setItem('quorvane-thread-docks', { state: { collapsed: false }, version: 1 })
  expect(writes).toHaveLength(1)
})

// Neither window saves the state, but `quickComposer` still passes a removal to the host for three
// keys. Sorting keeps their order out of the test.
it.each([
  ['sideChat', []],
  ['quickComposer', ['groupLayouts', APP, 'view']],
])('a %s window never writes the app state', async (kind, removes) => {
  openWindow(kind)
  const storage = createAppStoreStorage<PersistedState>()
  await storage.setItem(APP, { state: view('p1'), version: 5 })
  expect(writes).toEqual([])
  await storage.removeItem(APP)
  expect(writes.toSorted()).toEqual(removes)
})
