/*
 * Runs the slice's actions on a store built by `createTestStore` and checks what ends up in the
 * state and how often subscribers hear of it. Most tests start from `createThread`, which loads
 * one item per letter, so that the order of a thread's items can be written and compared as a
 * short string. A table of history changes checks order, notifications and the structural version
 * together. The other tests cover clearing, eviction, batches for several threads and file
 * checkpoints.
 */
import { describe, expect, it } from 'vitest'
import { createTestStore, testThread } from '../../app/testStore.ts'
import { start, turnStarted, whole } from './testEvents.ts'
import type { RuntimeItem } from './types.ts'

const item = (id: string, text = 'history'): RuntimeItem => ({
  id,
  type: 'assistant_message',
  state: 'completed',
  payload: { text },
  streams: {},
})
/**
 * Splits the string into one item per character, duplicates included: 'abax' gives a, b, a and x.
 */
const items = (ids: string) => ids.split('').map((id) => item(id))

async function createThread(ids: string) {
  const store = await createTestStore({ threads: [testThread('t')] })
  store.getState().hydrateThreadRuntimeItems('t', items(ids))
  // The thread's first structural version comes from this call, so a test starts at version 1 and
  // not at undefined.
  let changes = 0
  // Subscribes only after the items are loaded, so that the setup isn't counted.
  store.subscribe(() => changes++)
  return {
    store,
    actions: store.getState(),
    // Reads the state anew at each call. A thread without items gives an empty string.
    ids: () => (store.getState().runtimeItemIdsByThread.t ?? []).join(''),
    version: () => store.getState().runtimeStructuralVersionByThread.t,
    changes: () => changes,
  }
}
type Thread = Awaited<ReturnType<typeof createThread>>

describe('changing the loaded history', () => {
  // Each row holds the ids before, the change and the ids after. With p and q protected, the page
  // 'apb' takes p to its own place between a and b, while q, which the page lacks, stays in front:
  // 'pqxy' becomes 'qapbxy'. Trimming nine items from index 1 of 'abcd' stops at the end and
  // spares c, which leaves 'ac'.
  it.each<[string, string, (thread: Thread) => void, string]>([
    [
      'keeps live events when the first page arrives',
      'xy',
      ({ actions }) => actions.hydrateThreadRuntimeItems('t', items('ab')),
      'xy',
    ],
    [
      'adds an older page',
      'xy',
      ({ actions }) => actions.prependThreadRuntimeItems('t', items('abax')),
      'abxy',
    ],
    [
      'adds an older page that contains one of two protected items',
      'pqxy',
      ({ actions }) => actions.prependThreadRuntimeItems('t', items('apb'), new Set('pq')),
      'qapbxy',
    ],
    [
      'removes a range up to the end, except a protected item',
      'abcd',
      ({ actions }) => actions.trimThreadRuntimeItems('t', 1, 9, new Set('c')),
      'ac',
    ],
    [
      'removes nothing if the range starts after the last item',
      'ab',
      ({ actions }) => actions.trimThreadRuntimeItems('t', 2, 1),
      'ab',
    ],
    [
      'does not remove protected items',
      'ab',
      ({ actions }) => actions.trimThreadRuntimeItems('t', 0, 2, new Set('ab')),
      'ab',
    ],
    ['moves an item', 'abcd', ({ actions }) => actions.moveThreadRuntimeItemBefore('t', 'd', 'b'), 'adbc'],
    [
      'does not move an item before itself',
      'ab',
      ({ actions }) => actions.moveThreadRuntimeItemBefore('t', 'b', 'b'),
      'ab',
    ],
    ['removes an item', 'abc', ({ actions }) => actions.removeThreadRuntimeItem('t', 'b'), 'ac'],
    [
      'ignores the removal of an unknown item',
      'abc',
      ({ actions }) => actions.removeThreadRuntimeItem('t', 'x'),
      'abc',
    ],
  ])('%s', async (_name, before, change, after) => {
    const thread = await createThread(before)
    change(thread)
    expect(thread.ids()).toBe(after)
    // Subscribers must be notified of a change, and of nothing else.
    expect(thread.changes()).toBe(before === after ? 0 : 1)
    // Loading the items made version 1, and one real change makes it 2. A change without effect
    // must not raise it.
    expect(thread.version()).toBe(before === after ? 1 : 2)
  })

  it('keeps the loaded version of a protected item when an older page also contains that item', async () => {
    const { store, actions } = await createThread('px')
    // The page's copy of p has the text 'older' and the loaded one 'history', which shows whose
    // payload survives.
    actions.prependThreadRuntimeItems('t', [item('p', 'older')], new Set('p'))
    expect(store.getState().runtimeItemsByIdByThread.t?.p?.payload.text).toBe('history')
  })
})

describe('clearing a thread', () => {
  it.each([
    ['everything', {}, []],
    ['everything except open requests', { keepOpenRequests: true }, ['runtimeRequestsByThread']],
    [
      'everything except the loaded items',
      { keepTranscript: true },
      ['runtimeItemIdsByThread', 'runtimeItemsByIdByThread', 'runtimeStructuralVersionByThread'],
    ],
  ])('clears %s', async (_name, options, kept) => {
    const { store, actions } = await createThread('a')
    // Gives the thread state besides its items, so that clearing has more to drop.
    actions.applyRuntimeEvents('t', [
      turnStarted,
      { type: 'request.opened', threadId: 't', requestId: 'r', requestType: 'x', payload: {} },
      { type: 'context.updated', threadId: 't', usage: { usedTokens: 1 } },
    ])
    actions.clearThreadRuntimeEvents('t', options)
    const state = store.getState()
    const fields = Object.entries(state).filter(([field]) => /^runtime.*ByThread$/.test(field))
    // `in` looks for the key itself, so an entry that was merely set to undefined would count as
    // kept.
    expect(fields.filter(([, byThread]) => 't' in (byThread as object)).map(([field]) => field)).toEqual(kept)
  })

  it('can load the history again after it was evicted from memory', async () => {
    const { actions, ids, version } = await createThread('abc')
    actions.evictThreadRuntimeItems('t')
    // Eviction drops the version too, so it is undefined and not 0.
    expect([ids(), version()]).toEqual(['', undefined])
    // Loads a page that differs from the evicted one, so 'c' can only come from this call.
    actions.hydrateThreadRuntimeItems('t', items('c'))
    expect(ids()).toBe('c')
  })
})

it('notifies subscribers once for the events of several threads', async () => {
  const thread = await createThread('a')
  // Thread 't' has two batches with another thread's batch between them. Both contain b, which
  // must still be listed once.
  thread.actions.applyRuntimeEventBatches([
    { threadId: 't', events: whole('b', 'tool_call') },
    { threadId: 'other', events: [start('c', 'tool_call')] },
    { threadId: 't', events: [start('b', 'tool_call')] },
  ])
  expect(thread.changes()).toBe(1)
  expect(thread.ids()).toBe('ab')
})

it('stores the latest file checkpoints, and drops those that the host no longer has', async () => {
  const { store, actions, changes } = await createThread('a')
  const checkpoint = { checkpointItemId: 'u', commit: '1' }
  // The same item has commit 1 as a checkpoint and commit 2 as a turn. The turn's commit ends up
  // in both maps.
  actions.hydrateThreadFileCheckpoints('t', [checkpoint], [{ checkpointItemId: 'u', commit: '2' }])
  // Stores what is already there, so the count of changes below stays at 1.
  actions.upsertThreadFileCheckpointTurn('t', { checkpointItemId: 'u', commit: '2' })
  const { fileCheckpointsByThread, fileCheckpointTurnsByThread } = store.getState()
  expect([fileCheckpointsByThread.t?.u?.commit, fileCheckpointTurnsByThread.t?.u?.commit]).toEqual(['2', '2'])
  expect(changes()).toBe(1)
  // Empty lists remove the thread's entry instead of leaving an empty one.
  actions.hydrateThreadFileCheckpoints('t', [], [])
  expect(store.getState().fileCheckpointsByThread.t).toBeUndefined()
})
