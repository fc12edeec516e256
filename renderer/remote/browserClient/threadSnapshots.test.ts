/*
 * Checks how cached conversations are merged with history from the host, and which ones the cache
 * keeps. The merge tests call the pure functions and compare short strings, while the last test
 * goes through the cache itself. That one needs the IndexedDB globals that the first import
 * installs.
 */
import 'fake-indexeddb/auto'
import { expect, it } from 'vitest'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { testThread } from '../../state/app/testStore.ts'
import {
  browserThreadSnapshots,
  forgetThreadSnapshot,
  mergeFreshSnapshot,
  mergeOlderPage,
} from './threadSnapshots.ts'

/** Creates a timeline item for each id in the text. */
const itemsOf = (ids: string) =>
  ids.split(' ').map((id) => ({
    id,
    type: id === 'goal' ? 'goal' : 'assistant_message',
    state: 'completed' as const,
    payload: {},
    streams: {},
  }))
const snapshot = (ids: string, runtimeNextCursor: number | null, threadId = 't1'): ThreadSnapshot => ({
  thread: testThread(threadId),
  runtimeItems: itemsOf(ids),
  runtimeNextCursor,
  completedTurns: [],
  completedTurnsNextCursor: null,
  contextUsage: null,
  snapshotSeq: 1,
})
/**
 * Writes a result as its item ids and the cursor for older items, such as `a b c d <7`. A rejected
 * page stays undefined.
 */
const tell = (merged: ThreadSnapshot | undefined) =>
  merged && `${merged.runtimeItems.map(({ id }) => id).join(' ')} <${merged.runtimeNextCursor}`

// In the last case, the fresh list starts with `b`, which is at index 2 of `a c b`. Of the older
// items `a c`, `c` is dropped because the fresh list contains it, which leaves `a b c` and the
// cached cursor 7.
it.each([
  ['keeps older items that connect to the new ones', 'a b c', 7, 'c d', 9, 'a b c d <7'],
  ['drops older items if there is a gap', 'a b', 7, 'd e', 9, 'd e <9'],
  ['replaces everything if the new history is complete', 'a b c', 7, 'b c', null, 'b c <null'],
  ['uses the new position of a moved item', 'a c b', 7, 'b c', 9, 'a b c <7'],
])('merging a fresh snapshot %s', (_name, cached, cachedCursor, fresh, freshCursor, merged) =>
  expect(tell(mergeFreshSnapshot(snapshot(cached, cachedCursor), snapshot(fresh, freshCursor)))).toBe(merged),
)

// Unless a case overrides it, the page is `a b` with the next cursor 4, and the cached cursor is
// 9. With the boundary item `b`, position 20 needn't match 9: the page is cut before `b`, so just
// `a` is added.
it.each([
  ['is added if it ends where the snapshot starts', 'c d', { beforePosition: 9 }, 'a b c d <4'],
  ['is added after the goal, which stays first', 'goal c d', { beforePosition: 9 }, 'goal a b c d <4'],
  [
    'is added if it overlaps with the oldest item',
    'b d',
    { beforePosition: 20, boundaryItemId: 'b' },
    'a b d <4',
  ],
  ['is ignored if it ends somewhere else', 'c d', { beforePosition: 8 }, undefined],
  [
    'is ignored if it overlaps with another item',
    'c d',
    { beforePosition: 9, boundaryItemId: 'b' },
    undefined,
  ],
  [
    'is ignored if it points to itself as the next page',
    'c d',
    { beforePosition: 9, nextCursor: 9 },
    undefined,
  ],
])("an older page of a thread's history %s", (_name, cached, page, merged) =>
  expect(tell(mergeOlderPage(snapshot(cached, 9), { items: itemsOf('a b'), nextCursor: 4, ...page }))).toBe(
    merged,
  ),
)

it('stores the 20 newest threads, without the options of their sessions', async () => {
  // Stores 21 threads, one more than the limit, so `t0` is dropped as the oldest.
  for (let index = 0; index <= 20; index++) {
    const stored = snapshot('a', null, `t${index}`)
    await browserThreadSnapshots.store({
      ...stored,
      thread: { ...stored.thread, sessionConfigOptions: [] } as never,
    })
    // Wait until the clock has advanced, because records with the same timestamp have no defined order.
    await new Promise((resolve) => setTimeout(resolve, 2))
  }
  expect(await browserThreadSnapshots.read('t0')).toBeUndefined()
  expect(await browserThreadSnapshots.read('t1')).toBeDefined()
  expect((await browserThreadSnapshots.read('t20'))!.thread).not.toHaveProperty('sessionConfigOptions')
  await forgetThreadSnapshot('t20')
  expect(await browserThreadSnapshots.read('t20')).toBeUndefined()
})
