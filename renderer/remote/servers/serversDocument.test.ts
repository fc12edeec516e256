/*
 * These tests run `SharedServersDocument` in simulated windows and check both what ends up in web
 * storage and what each window holds in memory. Windows in a test share the stubbed `localStorage`
 * and `indexedDB`, but each loads its own module instances, so they can learn of each other's
 * changes only through storage. A window has to read first, since its later writes are differences
 * from what it read, and then each change is followed by a reconcile that merges what others
 * wrote.
 */
import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { emptyStoredServers, REMOTE_SERVERS_STORE as NAME } from './storedServers.ts'
import type { RemoteServer, StoredServersState } from './types.ts'

// Replace this module, because it imports a large part of the client, which every simulated window would load
// again.
vi.mock('../../frame/telemetry/crashReporting.ts', () => ({ captureRendererException: vi.fn() }))

const server = (id: string, fields: Partial<RemoteServer> = {}): RemoteServer => ({
  connectionId: id,
  desktopId: id,
  label: id,
  endpoint: `http://${id}`,
  accessToken: `${id}-token`,
  scopes: ['session:read'],
  ...fields,
})

/** Simulates a window: it uses the same storage as the others, but its own instances of the modules. */
async function openWindow(isRead = true) {
  // Makes the import below evaluate the modules again. Otherwise all windows would share state
  // kept at module level.
  vi.resetModules()
  const { SharedServersDocument, applyForeignChanges } = await import('./serversDocument.ts')
  const document = new SharedServersDocument()
  const read = () => document.getItem(NAME)
  const tab = {
    document,
    state: emptyStoredServers,
    async read() {
      tab.state = (await read())?.state ?? emptyStoredServers
    },
    // `fields` replaces whole top-level fields. A host left out of `servers` therefore counts as
    // removed, and an entry left out of a map as deleted.
    async change(fields: Partial<StoredServersState>) {
      tab.state = { ...tab.state, ...fields }
      document.setItem(NAME, { state: tab.state, version: 1 })
      await tab.reconcile() // Runs after the write.
    },
    reconcile: () =>
      document.reconcile(NAME, (changes) => (tab.state = applyForeignChanges(tab.state, changes))),
  }
  // Without this read, the document has no known list to compare with, so writes and reconciles
  // return early.
  if (isRead) await tab.read()
  return tab
}

const stored = () => JSON.parse(localStorage.getItem(NAME) ?? 'null')
const put = (state: object) => localStorage.setItem(NAME, JSON.stringify({ state, version: 1 }))

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  vi.stubGlobal('localStorage', createTestWebStorage())
})
afterEach(() => void vi.unstubAllGlobals())

it('stores tokens outside the document, and restores them after a reload', async () => {
  const tab = await openWindow()
  await tab.change({ servers: [server('desk')] })
  expect(localStorage.getItem(NAME)).not.toContain('desk-token')
  expect((await openWindow()).state.servers).toEqual([server('desk')])
})

// The early change is dropped, not queued: `setItem` returns before it calculates any differences.
it("doesn't overwrite stored hosts before it has read them", async () => {
  put({ servers: [server('desk')], projectNameOverrides: { desk: { a: 'Shop' } } })
  const tab = await openWindow(false)
  await tab.change({ excludedProjectIds: { desk: ['b'] } })
  expect(stored().state).toMatchObject({ projectNameOverrides: { desk: { a: 'Shop' } } })
  expect(stored().state.excludedProjectIds).toBeUndefined()
})

it('keeps old tokens in the document until the vault is available, and adds no new ones', async () => {
  vi.stubGlobal('indexedDB', undefined)
  put({ servers: [server('old', { accessToken: 'pending' })] })
  const tab = await openWindow()
  await tab.change({ servers: [...tab.state.servers, server('new')] })
  // The old host is unchanged, so its record keeps `pending`. The new host's token was refused by
  // the vault and isn't in the stored record either, so an empty string is written.
  expect(stored().state.servers.map(({ accessToken }: RemoteServer) => accessToken)).toEqual(['pending', ''])
  vi.stubGlobal('indexedDB', new IDBFactory())
  // Reading is enough to move the token: `getItem` stores it in the vault, then rewrites the
  // document without it.
  await openWindow()
  expect(stored().state.servers[0].accessToken).toBe('')
})

it('saves a change that exceeded the storage quota together with the next change', async () => {
  let isFull = false
  const storage = createTestWebStorage(new Map(), () => {
    if (isFull) throw new DOMException('full', 'QuotaExceededError')
  })
  vi.stubGlobal('localStorage', storage)
  const tab = await openWindow()
  await tab.change({ servers: [server('desk')] })
  isFull = true
  await tab.change({ projectNameOverrides: { desk: { a: 'Shop' } } })
  // The stored document lacks this override, which looks like a deletion by another window. The
  // reconcile skips it because the change is still among the unwritten ones.
  expect(tab.state.projectNameOverrides).toEqual({ desk: { a: 'Shop' } })
  isFull = false
  await tab.change({ excludedProjectIds: { desk: ['b'] } })
  expect(stored().state).toMatchObject({
    projectNameOverrides: { desk: { a: 'Shop' } },
    excludedProjectIds: { desk: ['b'] },
  })
})

describe('two windows', () => {
  it("keep each other's changes", async () => {
    const first = await openWindow()
    await first.change({ servers: [server('desk')] })
    const second = await openWindow()
    // The second window's copy still has the old label. Its write contains just the new host and
    // the `laptop` entry, so it can't revert the first window's changes.
    await Promise.all([
      first.change({ servers: [server('desk', { label: 'Desk' })], excludedProjectIds: { desk: ['a'] } }),
      second.change({
        servers: [...second.state.servers, server('laptop')],
        excludedProjectIds: { laptop: ['b'] },
      }),
    ])
    // The reconcile within `change` may have run before the other window's write, so both windows
    // read once more.
    await first.reconcile()
    await second.reconcile()
    expect(first.state).toEqual(second.state)
    expect(first.state.servers).toEqual([server('desk', { label: 'Desk' }), server('laptop')])
    expect(first.state.excludedProjectIds).toEqual({ desk: ['a'], laptop: ['b'] })
  })

  it('agree on removed hosts and on new tokens', async () => {
    const first = await openWindow()
    await first.change({ servers: [server('desk'), server('laptop')] })
    const second = await openWindow()
    // The stored record has an empty token, so a new token alone wouldn't show up as a difference.
    // The changed endpoint makes the first window read the vault again.
    const moved = server('desk', { endpoint: 'http://new', accessToken: 'newer' })
    await second.change({ servers: [moved] })
    // A late change to a removed host must not restore it.
    await first.change({ servers: [server('desk'), server('laptop', { label: 'Laptop' })] })
    // The first window knew `laptop`, so its new label is a partial change, which is skipped if
    // the stored list no longer has the host.
    expect(stored().state.servers).toHaveLength(1)
    expect(first.state.servers).toEqual([moved])
  })

  it('share the tokens of a new pairing with the same host', async () => {
    const first = await openWindow()
    await first.change({ servers: [server('desk', { recentHistoryCacheId: 'old' })] })
    const second = await openWindow()
    // The endpoint stays the same, so the different `recentHistoryCacheId` is the sole sign of a
    // new pairing.
    const pairedAnew = server('desk', { recentHistoryCacheId: 'new', accessToken: 'newer' })
    await second.change({ servers: [pairedAnew] })
    await first.reconcile()
    expect(first.state.servers).toEqual([pairedAnew])
  })
})

it('loads the valid parts of a damaged document', async () => {
  const workspace = { id: 'w', name: 'Work' }
  put({
    servers: [{ label: 'no id' }, server('desk', { platform: 'beos' as never })],
    hostWorkspaces: { desk: [workspace] },
    excludedProjectIds: 7,
  })
  const { state } = await openWindow()
  // An invalid `platform` costs the host that one field, whereas a record without an id is dropped
  // entirely.
  expect(state.servers).toEqual([server('desk')])
  expect(state).toMatchObject({ hostWorkspaces: { desk: [workspace] }, excludedProjectIds: {} })
})

it('imports pairings of the former product, and leaves no empty database behind', async () => {
  await openWindow()
  // Opening a missing IndexedDB database creates it, so looking for old pairings could leave one
  // behind.
  expect(await indexedDB.databases()).not.toContainEqual(
    expect.objectContaining({ name: 'embervale-remote-pairings' }),
  )
  await new Promise((resolve) => {
    const request = indexedDB.open('embervale-remote-pairings')
    request.onupgradeneeded = () => {
      const pairings = request.result.createObjectStore('pairings', { keyPath: 'desktopId' })
      pairings.put({ ...server('old'), transport: { kind: 'teleport' } })
      pairings.put({ desktopId: 'broken' })
    }
    request.onsuccess = resolve
  })
  const { connectionId: _id, ...pairing } = server('old')
  // The import runs because the first window found nothing and wrote no document. The unknown
  // transport and the incomplete record are left out.
  expect((await openWindow()).state.servers).toEqual([pairing])
  expect(stored().state.servers).toEqual([{ ...pairing, accessToken: '' }])
})
