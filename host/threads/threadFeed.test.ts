/*
 * Runs the thread feed against a real in-memory database, event hub and histories, so that what is
 * stored and what is sent can be compared. Each test records events or a state change, lets the
 * feed store them by calling `flush`, by advancing fake timers or through `update`, and then reads
 * the histories, the hub or the thread's row. `events.seq` stands for the number of messages sent
 * so far, so it shows both batching and silence.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createEventHub } from '../events/eventHub.ts'
import { createHistories } from '../history/histories.ts'
import { createHistoryRoutes } from '../history/historyRoutes.ts'
import type { HostContext } from '../hostContext.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import { createThreadFeed } from './threadFeed.ts'
import type { ThreadParts } from './threadParts.ts'

const threadId = 't'

/**
 * Saves rows for both threads first, because the feed drops events of threads that the catalog
 * doesn't know.
 */
function createFeed() {
  vi.useFakeTimers()
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  catalog.saveThread({ id: threadId } as never)
  catalog.saveThread({ id: 'other' } as never)
  const events = createEventHub()
  const host = { store, catalog, events, log: vi.fn() } as unknown as HostContext
  const histories = createHistories(store)
  return { host, store, events, histories, feed: createThreadFeed(host, histories) }
}
afterEach(() => void vi.useRealTimers())

const start: RuntimeEvent = {
  type: 'item.started',
  threadId,
  itemId: 'c',
  itemType: 'command_execution',
  payload: {},
}
const prints = (delta: string): RuntimeEvent => ({
  type: 'content.delta',
  threadId,
  itemId: 'c',
  stream: 'command_output',
  delta,
})

it('holds events back while the disk is full, sends them later, and still serves the history', () => {
  const { host, store, events, histories, feed } = createFeed()
  const { pages } = store
    .prepare('SELECT page_count AS pages FROM pragma_page_count')
    .get<{ pages: number }>()!
  // Caps the database at its current size, so storing the long output fails as on a full disk.
  store.prepare(`PRAGMA max_page_count = ${pages}`).get()
  feed.record(threadId, [start, prints('x'.repeat(50_000))])
  // Covers the first attempt and the retries a second apart. The stall is still shorter than three
  // seconds, so no `history-stalled` message may raise `seq` either.
  vi.advanceTimersByTime(2000)
  expect(events.seq).toBe(0)
  const threads = { liveFieldsOf: () => ({}), requestItems: () => [] }
  const [history] = createHistoryRoutes({ host, histories, feed, threads } as unknown as ThreadParts)
  const call = { params: { threadId }, query: new URLSearchParams() }
  expect(history?.handle(call as never)).toMatchObject({ thread: { id: threadId }, snapshotSeq: 0 })
  feed.record(threadId, [prints('end')])
  store.prepare('PRAGMA max_page_count = 100000').get()
  vi.advanceTimersByTime(3000)
  // One message carries both the held output and the later `end`, in order and without duplicates.
  expect(events.seq).toBe(1)
  expect(histories.items.get(threadId, 'c')?.item.streams.command_output).toMatch(/^x{50000}end$/)
})

it('shortens very long command output, but keeps its beginning', () => {
  const { histories, feed } = createFeed()
  feed.record(threadId, [start, prints('first\n')])
  feed.flush()
  // Adds 20 million characters in total. Flushing each round means the limit must hold for the
  // stored item, not just within one batch.
  for (let index = 0; index < 100; index += 1) {
    feed.record(threadId, [prints('y\n'.repeat(100_000))])
    feed.flush()
  }
  const output = histories.items.get(threadId, 'c')?.item.streams.command_output ?? ''
  expect(output.length).toBeLessThan(2_100_000)
  expect(output).toMatch(/^first\n/)
  expect(output).toMatch(/left out/)
})

it('sends text at once if it arrives no faster than a model writes, and batches faster output', () => {
  const { events, feed } = createFeed()
  for (let word = 1; word <= 100; word += 1) {
    feed.record(threadId, [prints('word ')])
    vi.advanceTimersByTime(1)
    expect(events.seq).toBe(word)
    vi.advanceTimersByTime(9)
  }
  // At 10 ms apart, 31 reports span 300 ms, so none waited. At 1 ms apart, about 20 more go out
  // singly until the span drops below 100 ms, then one batch leaves every 16 ms: roughly 180
  // messages, including the first 100.
  for (let word = 0; word < 1000; word += 1) {
    feed.record(threadId, [prints('word ')])
    vi.advanceTimersByTime(1)
  }
  expect(events.seq).toBeLessThan(200)
})

it.each([
  [
    'is nested too deeply',
    { payload: JSON.parse(`${'{"a":'.repeat(20_000)}1${'}'.repeat(20_000)}`) as object },
  ],
  ['is too large to send', { payload: { text: 'x'.repeat(9_000_000) } }],
  ['cannot be stored', { itemType: null }],
])('replaces an event that %s with an error, and continues with the next one', (_name, fault) => {
  const { histories, feed } = createFeed()
  feed.record(threadId, [{ ...start, itemId: 'bad', ...fault } as RuntimeEvent, start])
  feed.record('other', [{ ...start, threadId: 'other' }])
  feed.flush()
  const types = (id: string) => [...histories.items.backwards(id)].map(({ item }) => item.type)
  // Newest first: the error took the place of the bad event, before the good one.
  expect(types(threadId)).toEqual(['command_execution', 'error'])
  expect(types('other')).toEqual(['command_execution'])
})

it('splits large events into frames that clients accept', () => {
  const { events, feed } = createFeed()
  const payload = { text: 'x'.repeat(3_000_000) }
  feed.record(
    threadId,
    ['a', 'b', 'c'].map((itemId) => ({ ...start, itemId, payload })),
  )
  feed.flush()
  // Sizes in millions of characters: two events share a frame, and the third would exceed the
  // limit.
  expect(events.since(0)?.map(({ frame }) => Math.round(frame.length / 1e6))).toEqual([6, 3])
})

it.each([
  ['gets a new updatedAt while its worktree is being set up', 'working', '2026-05-01T08:00:00.000Z'],
  ['keeps its updatedAt while its agent restarts', 'none', '2026-04-01T08:00:00.000Z'],
] as const)('a thread %s (attention: %s)', (_what, attention, updatedAt) => {
  const { host, feed } = createFeed()
  vi.setSystemTime('2026-05-01T08:00:00.000Z')
  // Needs a `config`, which the feed reads when it applies a change. Launching counts as no turn,
  // so only `working` attention renews `updatedAt`.
  host.catalog.saveThread({
    id: threadId,
    status: 'idle',
    updatedAt: '2026-04-01T08:00:00.000Z',
    config: {},
  } as never)
  feed.update(threadId, { status: 'launching', attention })
  expect(host.catalog.thread(threadId)).toMatchObject({ updatedAt })
})
