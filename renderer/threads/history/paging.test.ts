/*
 * Runs the loading of history, paging back and the search for distant items against a simulated
 * host with three items per page. A test writes the host's history as a string, opens the thread,
 * pages back and compares the ids shown. Replacing `items` between calls imitates a host that has
 * rewritten its history.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { invalidateRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { fillThreadPorts } from '../ports.ts'
import { shownItems, TestThreadHost } from '../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../testWindow.ts'
import { ensureThreadHistoryHydrated } from './hydration.ts'
import { loadOlderRuntimeHistory } from './loadOlderRuntimeHistory.ts'
import { loadRuntimeItemThroughHistory, readFocusedHistoryWindow } from './reachItem.ts'

const PAGE = 3

/** Builds the host's items from a notation like `a1 a2 goal:g a3`, oldest first. */
function historyOf(text: string): HostRuntimeItem[] {
  return text.split(' ').map((word) => {
    const [type = '', id = type] = word.includes(':') ? word.split(':') : ['assistant_message', word]
    return { id, type, state: 'completed', payload: {}, streams: {} }
  })
}

let items: HostRuntimeItem[]
/**
 * A page ends before `beforePosition`, or with the newest item if that is absent. For seven items
 * the cursors are 4, then 1, then null, since a page that begins at 0 has nothing before it.
 */
const readPage = vi.fn(async ({ beforePosition = items.length }: { beforePosition?: number }) => {
  const first = Math.max(0, beforePosition - PAGE)
  return { items: items.slice(first, beforePosition), nextCursor: first || null }
})
const host = {
  dbGetThreadRuntimeItemsPage: readPage,
  dbGetThreadCompletedTurns: vi.fn(async (): Promise<unknown> => []),
  dbGetThreadContextUsage: async () => ({ usedTokens: 1 }),
  // Looks through the whole history, so a goal can be shown although its page hasn't been loaded.
  dbGetLatestThreadGoalItem: async () => items.findLast(({ type }) => type === 'goal') ?? null,
}

beforeEach(() => {
  openTestWindow(new TestThreadHost())
  fillThreadPorts({ loadThreadHistoryFromHost: null })
  vi.stubGlobal('quorvane', host)
  vi.stubGlobal('quorvaneHost', host)
})
afterEach(() => {
  vi.clearAllMocks()
  vi.restoreAllMocks()
  closeTestWindow()
})

/**
 * Loading starts before the first `await`, so a caller that doesn't wait yet can check the status
 * in between.
 */
async function open(history: string) {
  items = historyOf(history)
  const hydrated = ensureThreadHistoryHydrated('t1')
  await settle(0)
  return hydrated
}
async function pageBack() {
  const hasNews = loadOlderRuntimeHistory('t1')
  await settle(10)
  return hasNews
}
const shown = () =>
  shownItems()
    .map(({ id }) => id)
    .join(' ')
const hydration = () => useAppStore.getState().runtimeHydrationStatus.t1

describe('the newest history', () => {
  it('is loaded only once for simultaneous requests', async () => {
    items = historyOf('a1 a2')
    const both = Promise.all([ensureThreadHistoryHydrated('t1'), ensureThreadHistoryHydrated('t1')])
    expect(hydration()).toBe('pending')
    await settle(0)
    expect(await both).toEqual([true, true])
    expect(readPage).toHaveBeenCalledOnce()
    expect(hydration()).toBeUndefined()
  })

  it('shows the parts that could be loaded, and is marked as failed', async () => {
    host.dbGetThreadCompletedTurns.mockRejectedValueOnce(new Error('broken'))
    expect(await open('a1 a2')).toBe(false)
    expect(shown()).toBe('a1 a2')
    expect(useAppStore.getState().runtimeContextByThread.t1).toBeDefined()
    expect(hydration()).toBe('failed')
    const reading = open('a1 a2')
    // A retry removes the failed mark at once and doesn't report itself as pending.
    expect(hydration()).toBeUndefined()
    expect(await reading).toBe(true)
    expect(hydration()).toBeUndefined()
  })
})

describe('older history', () => {
  it('is loaded page by page until there is no more', async () => {
    await open('a1 a2 a3 a4 a5 a6 a7')
    expect(shown()).toBe('a5 a6 a7')
    expect(await pageBack()).toBe(true)
    expect(shown()).toBe('a2 a3 a4 a5 a6 a7')
    expect(await pageBack()).toBe(true)
    expect(await pageBack()).toBe(false)
    expect(shown()).toBe('a1 a2 a3 a4 a5 a6 a7')
  })

  it('skips pages without visible items', async () => {
    // The page before `a4` holds only plans and a goal, so the same call goes on to read `a1 a2
    // a3`.
    await open('a1 a2 a3 plan:p1 goal:g1 plan:p2 a4 a5 a6')
    expect(await pageBack()).toBe(true)
    expect(shown()).toBe('a1 a2 a3 p1 g1 p2 a4 a5 a6')
  })

  it('appears before and after the current goal, which was already shown', async () => {
    await open('a1 goal:g a2 a3 a4 a5')
    expect(shown()).toBe('g a3 a4 a5')
    // The page `a1 g a2` contains the goal, so its other items have to go on both sides of it.
    await pageBack()
    expect(shown()).toBe('a1 g a2 a3 a4 a5')
  })

  it('continues at the right item after the host has rewritten the history', async () => {
    await open('a1 a2 a3 a4 a5 a6 a7 a8')
    // The old cursor 5 would now read `a2 a3 a4` and leave a gap at `a5`. The new item `a9` isn't
    // added by paging back.
    items = historyOf('new1 a1 a2 a3 a4 a5 a6 a7 a8 a9')
    invalidateRuntimeHistoryState('t1')
    expect(await pageBack()).toBe(true)
    expect(shown()).toBe('a4 a5 a6 a7 a8')
    // The host no longer has `a4`, the oldest item shown. Nothing older can be joined to it, but
    // what is shown stays.
    items = historyOf('a7 a8')
    invalidateRuntimeHistoryState('t1')
    expect(await pageBack()).toBe(false)
    expect(shown()).toBe('a4 a5 a6 a7 a8')
  })

  it('shows whether unconfirmed messages have arrived', async () => {
    await open('a1 a2 a3 user_message:u1 a4 a5 a6 a7')
    const send = (id: string, clientInputAfter: string) =>
      useAppStore.getState().applyRuntimeEvent('t1', {
        type: 'item.started',
        threadId: 't1',
        itemId: id,
        itemType: 'user_message',
        payload: { clientInputDelivery: 'uncertain', clientInputAfter },
      })
    // The host's copy of `u1` has no delivery field, so its absence counts as arrived.
    const deliveries = () =>
      shownItems().flatMap(({ id, payload }) => payload.clientInputDelivery ?? (id === 'u1' ? 'arrived' : []))
    send('u1', 'a3')
    send('u2', 'a1')
    // This page holds `a3 u1 a4`. It confirms `u1`, but doesn't reach back to `a1`, after which
    // `u2` was sent.
    await pageBack()
    expect(shown()).toBe('a3 u1 a4 a5 a6 a7 u2')
    expect(deliveries()).toEqual(['arrived', 'uncertain'])
    // Now everything since `a1` is loaded and `u2` isn't among it, so that message counts as
    // failed.
    await pageBack()
    expect(deliveries()).toEqual(['arrived', 'failed'])
  })

  it('is discarded if the thread is cleared while it loads', async () => {
    await open('a1 a2 a3 a4 a5')
    // Clears the thread during the read, so the page that it returns belongs to a history that is
    // gone.
    readPage.mockImplementationOnce(async () => {
      useAppStore.getState().clearThreadRuntimeEvents('t1')
      return { items: historyOf('a1 a2'), nextCursor: null }
    })
    expect(await pageBack()).toBe(false)
    expect(shown()).toBe('')
  })

  // The first page leaves the cursor at 5, so another 5 would make no progress; the other two
  // aren't positions.
  it.each([5, -1, 1.5])('ends when the host returns the invalid cursor %d', async (nextCursor) => {
    await open('a1 a2 a3 a4 a5 a6 a7 a8')
    readPage.mockResolvedValueOnce({ items: [], nextCursor })
    expect(await pageBack()).toBe(false)
    expect(readPage).toHaveBeenCalledTimes(2)
    expect(shown()).toBe('a6 a7 a8')
  })
})

describe('an item far back', () => {
  it.each([
    ['is found by loading older pages', 'a1', true],
    ['is not found if no page contains it', 'nowhere', false],
  ])('%s', async (_name, itemId, isFound) => {
    await open('a1 a2 a3 a4 a5 a6 a7 a8')
    const found = loadRuntimeItemThroughHistory('t1', itemId, () => true)
    await settle(50)
    expect(await found).toBe(isFound)
  })

  it('is loaded with its neighbours if the host knows its position', async () => {
    const [item, neighbour] = historyOf('a1 a2') as [HostRuntimeItem, HostRuntimeItem]
    const read = (position: number | undefined, window: HostRuntimeItem[] | undefined) =>
      readFocusedHistoryWindow('t1', 'a1', () => true, new AbortController().signal, {
        readLocatedItem: async () => ({ item, ...(position !== undefined && { position }) }),
        // A window ends before the given position: 20 + 8 neighbours + 1 makes 29, which includes
        // the last neighbour.
        readWindow: async (before) => (before === 29 ? window : undefined),
      })
    expect(await read(20, [item, neighbour])).toMatchObject({ items: [item, neighbour], neighbors: true })
    // A window that lacks the wanted item isn't used, and the item is returned alone.
    expect(await read(20, [neighbour])).toMatchObject({ items: [item], neighbors: false })
    expect(await read(undefined, [item])).toEqual({ kind: 'legacy' })
  })
})
