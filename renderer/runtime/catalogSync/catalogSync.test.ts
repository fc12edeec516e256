/*
 * Runs the catalog sync against a simulated host and window, to check which thread rows it adds,
 * reorders, keeps or removes. `createWorld` holds both sides in one mutable object and registers
 * callbacks that read it afresh, so a test can change the host or the window in the middle of a
 * sync. `start` applies a first snapshot, after which the sync reads the host's list page by page
 * and asks about rows that the list lacks. Time is faked and moves only through `pass`, which lets
 * a test stop while an answer is still on its way.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { BoundedShellSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { BoundedReadError } from '../client/boundedReads.ts'
import type { ThreadListOptions } from '../client/catalog.ts'
import { testThread } from '../client/testRecords.ts'
import {
  applyCatalogSnapshot,
  forgetCatalogSync,
  isCatalogSyncRetired,
  noteRemoteCatalogChange,
  resetCatalogSyncPasses,
  restartCatalogSync,
  retireCatalogSync,
  applyChangedThreadRows,
} from './catalogSync.ts'
import { registerCatalogSyncOwner } from './owners.ts'
import { catalogRemovalMark, removeCatalogThreadRows } from './removeRows.ts'
import { reorderByManualIds } from './rows.ts'

const KEY = 'host'
/**
 * Each delayed answer takes 10 ms of fake time. After 1 ms the first read is still open, and after
 * 15 ms the second one is.
 */
const ANSWER_MS = 10

/** A host that serves pages of two threads, and a window that shows `a`, `b` and `gone`. */
function createWorld() {
  // The rows start in an order that differs from the host's and include `gone`, which the host
  // lacks, so both sorting and removal show in the result.
  const world = {
    onHost: ['a', 'b', 'c', 'd', 'e'],
    rows: ['b', 'gone', 'a'].map(testThread) as readonly Thread[],
    protectedIds: new Set<string>(),
    applied: new Map<string, number>(),
    sequence: 0,
    generation: 1,
    errors: [] as unknown[],
    shown: () => world.rows.map(({ id }) => id).join(' '),
    // The cursor is the offset of the page's first thread. For five threads, `0` gives `a b` and
    // cursor `2`, while `4` gives only `e` and null, because 6 is past the end.
    pageAt(cursor = '0') {
      const end = Number(cursor) + 2
      const threads = world.onHost.slice(end - 2, end).map(testThread)
      return { reads: 'bounded-v1', threads, nextCursor: end < world.onHost.length ? String(end) : null }
    },
    snapshot() {
      const { nextCursor: threadsNextCursor, ...page } = world.pageAt()
      const rest = { projects: [], projectsNextCursor: null, workspaces: [], snapshotSeq: world.sequence }
      return { ...page, ...rest, threadsNextCursor } as BoundedShellSnapshot
    },
    // Simulates an event about a thread: the connection's sequence rises, and the thread is
    // recorded as changed at that number, so lists requested earlier are older than its row.
    hear: (id: string) => world.applied.set(id, ++world.sequence),
    client: {
      boundedThreadListPage: vi.fn(({ cursor }: ThreadListOptions): Promise<object> =>
        late({ negotiation: 'bounded', page: world.pageAt(cursor) }),
      ),
      boundedProjectListPage: () => late({ projects: [], projectsNextCursor: null }),
      boundedCatalogMembership: vi.fn(({ threadIds }: { threadIds: string[] }): Promise<object> =>
        late({ existingThreadIds: threadIds.filter((id) => world.onHost.includes(id)) }),
      ),
    },
    // Counts only the reads that go through the whole list, since the same client method also
    // takes other modes.
    inventoryReads: () =>
      world.client.boundedThreadListPage.mock.calls.filter(([{ mode }]) => mode === 'inventory').length,
  }
  registerCatalogSyncOwner(
    { id: 'owner', ownsConnection: (key) => key === KEY },
    {
      // Built anew for each call, so that raising `world.generation` looks like a new connection
      // to a sync that is already running.
      connectionIdentity: () => ({
        generation: world.generation,
        identity: 'one',
        client: world.client as never,
      }),
      runtimeThreads: () => world.rows,
      runtimeProjects: () => [],
      runtimeStatus: () => 'online',
      commitThreadRows: (_key, rows) => (world.rows = rows),
      commitProjectRows: () => undefined,
      removeThreadRows: (_key, ids) => (world.rows = world.rows.filter(({ id }) => !ids.includes(id))),
      removeProjectRows: () => undefined,
      withClient: (_key, operation) => operation(world.client as never),
      reportProtocolError: (_key, error) => world.errors.push(error),
      appliedThreadSeq: (_key, id) => world.applied.get(id),
      connectionSeq: () => world.sequence,
      bumpConnectionSeq: () => undefined,
      protectedThreadIds: () => world.protectedIds,
      manualOrderConvergence: {
        // The order's generation stays constant, so nothing here competes with the order that the
        // sync applies.
        generation: () => 0,
        apply(_key, _kind, ids) {
          world.rows = reorderByManualIds(world.rows, ids)
          return 'applied'
        },
      },
      isForeground: () => true,
    },
  )
  return world
}

/**
 * The value is computed when the request is made, not when it arrives. An answer can therefore be
 * outdated on arrival, which the tests about removals and events depend on.
 */
const late = <T>(value: T) => new Promise<T>((resolve) => setTimeout(resolve, ANSWER_MS, value))
const pass = (ms = 5000) => vi.advanceTimersByTimeAsync(ms)
const start = () => applyCatalogSnapshot(KEY, world.snapshot(), catalogRemovalMark())

let world: ReturnType<typeof createWorld>
beforeEach(() => {
  vi.useFakeTimers()
  world = createWorld()
})
// All tests share `KEY`, so the state kept for it has to go before the next test starts.
afterEach(() => {
  forgetCatalogSync(KEY)
  vi.useRealTimers()
})

it("shows the host's threads in the host's order after a sync", async () => {
  start()
  await pass()
  expect(world.shown()).toBe('a b c d e')
})

/**
 * The host confirms that the thread is gone. In the cases that use this, something changes just as
 * the answer arrives, so the sync has to check again before it removes the row.
 */
const stillAbsent = () => late({ existingThreadIds: [] })
it.each<[string, () => Promise<object>]>([
  ['the host still has it', () => late({ existingThreadIds: ['gone'] })],
  ['the host cannot be asked about it', () => Promise.reject(new Error('offline'))],
  [
    "the host's response is invalid",
    () => Promise.reject(new BoundedReadError('bounded_response_invalid', 'broken')),
  ],
  ['the user opens it meanwhile', () => stillAbsent().finally(() => world.protectedIds.add('gone'))],
  ['an event about it arrives meanwhile', () => stillAbsent().finally(() => world.hear('gone'))],
  ['the host was replaced meanwhile', () => stillAbsent().finally(() => world.generation++)],
])("keeps a thread that is missing from the host's list when %s", async (_when, answer) => {
  world.client.boundedCatalogMembership.mockImplementation(answer)
  start()
  await pass()
  // Without this check, the test would also pass if the sync never got as far as considering a
  // removal.
  expect(world.client.boundedCatalogMembership).toHaveBeenCalled()
  expect(world.shown()).toContain('gone')
})

it('keeps a thread that was created here during a sync', async () => {
  start()
  await pass(ANSWER_MS)
  // The host doesn't list `new` and would deny having it, just like `gone`. The difference is that
  // this row appeared after the sync had begun.
  world.rows = [...world.rows, testThread('new')]
  await pass()
  expect(world.shown()).toBe('a b c d e new')
})

it('removes no threads if a page fails to load, and continues the sync at the next change notice', async () => {
  start()
  await pass(1)
  // The first page is already requested, so these failures hit the two reads after it. They are
  // not protocol errors, hence the empty `errors` below.
  world.client.boundedThreadListPage.mockRejectedValueOnce(new Error()).mockRejectedValueOnce(new Error())
  await pass()
  expect(world.shown()).toContain('gone')
  expect(world.errors).toEqual([])
  noteRemoteCatalogChange(KEY, 'remote-threads-changed')
  await pass()
  expect(world.shown()).toBe('a b c d e')
})

it.each([
  ['a snapshot', 'a', undefined],
  ['a page of the list', 'c', 1.5 * ANSWER_MS],
])(
  "doesn't restore a removed thread from %s that was requested earlier",
  async (_what, id, removeAfterMs) => {
    // Both are taken before the removal. The mark is what shows that the snapshot is older than
    // the removal and may still contain the thread.
    const [snapshot, mark] = [world.snapshot(), catalogRemovalMark()]
    start()
    // Undefined selects the default of 5000 ms, so the first case removes `a` after a finished
    // sync. The second stops at 15 ms, when the page with `c` has been requested but not
    // delivered.
    await pass(removeAfterMs)
    world.onHost = world.onHost.filter((each) => each !== id)
    removeCatalogThreadRows(KEY, [id])
    if (removeAfterMs === undefined) applyCatalogSnapshot(KEY, snapshot, mark)
    await pass()
    expect(world.shown().split(' ')).toEqual(world.onHost)
  },
)

it("doesn't replace a thread that an event changed while its page was loading", async () => {
  start()
  await pass(1)
  world.rows = world.rows.map((row) => (row.id === 'a' ? { ...row, title: 'Newer' } : row))
  world.hear('a')
  await pass(100)
  expect(world.rows[0]?.title).toBe('Newer')
  await pass()
  // The host's own copy never got the new title, so its return shows that a later read, requested
  // after the event, may replace the row again.
  expect(world.rows[0]).toEqual(testThread('a'))
})

it('applies an event to a thread only if the thread is listed and the list is older than the event', async () => {
  const renamed = { ...testThread('a'), title: 'Newer' }
  // Nothing has been listed yet, so the event is refused. After the sync, the lists date from
  // sequence 0, which makes event 1 newer and lets it through for `a`, but not for the unlisted
  // `new`.
  expect(applyChangedThreadRows(KEY, [renamed], 1)).toBe(false)
  start()
  await pass()
  expect(applyChangedThreadRows(KEY, [testThread('new')], 1)).toBe(false)
  expect(applyChangedThreadRows(KEY, [renamed], 1)).toBe(true)
  expect(world.rows[0]?.title).toBe('Newer')
  // The host's lists were read after event 2, so they may be newer than the thread that came with this event.
  world.sequence = 2
  expect(applyChangedThreadRows(KEY, [testThread('a')], 2)).toBe(false)
})

it('gives up after two attempts when a host keeps repeating the same cursor', async () => {
  const page = { ...world.pageAt(), nextCursor: 'again' }
  world.client.boundedThreadListPage.mockImplementation(() => late({ negotiation: 'bounded', page }))
  start()
  await pass(60_000)
  // Each attempt reads the first page and then `again`, which returns the same cursor and ends it
  // with an error. Two attempts make four reads and two errors, and the incomplete list removes
  // nothing.
  expect(world.inventoryReads()).toBe(4)
  expect(world.errors).toHaveLength(2)
  expect(world.shown()).toContain('gone')
})

it('loads lists of more than 128 pages', async () => {
  world.onHost = Array.from({ length: 300 }, (_, index) => `t${index}`)
  start()
  await pass()
  // 300 threads in pages of two make 150 reads, which take 1500 ms and so fit into one `pass`.
  expect(world.inventoryReads()).toBe(150)
  expect(world.shown().split(' ')).toEqual(world.onHost)
})

it.each<[string, () => unknown, number]>([
  ['after missed events', () => restartCatalogSync(KEY), 5000],
  ['within six minutes, even without any event', () => undefined, 6 * 60_000],
])('removes a deleted thread %s', async (_when, act, withinMs) => {
  start()
  await pass()
  // The thread disappears without any notice to the window, so only another read of the list can
  // reveal it.
  world.onHost.pop()
  act()
  await pass(withinMs)
  expect(world.shown()).toBe('a b c d')
})

it('completes a sync that was restarted while the previous one was still reading', async () => {
  start()
  await pass(1)
  // The first read is still open here. Its late answer belongs to the discarded pass and must
  // neither block nor end the new one.
  resetCatalogSyncPasses(KEY)
  start()
  await pass()
  expect(world.shown()).toBe('a b c d e')
})

it("tries paged reads again with the next connection if a host didn't support them", () => {
  retireCatalogSync(KEY)
  expect(isCatalogSyncRetired(KEY)).toBe(true)
  // Nothing else lifts the retirement here, so it has to be tied to the connection's generation.
  world.generation++
  expect(isCatalogSyncRetired(KEY)).toBe(false)
})
