/*
 * Checks how a thread's status and turn times follow from host reports, lists of running agents
 * and stored rows, while the window may know something newer. The first groups send reports
 * through a test store and read the resulting row. The last group mostly calls
 * `reconcileSnapshotThread` directly, with nothing pending, so that only the rules for seen and
 * unseen turns decide.
 */
import { describe, expect, it } from 'vitest'
import type { ThreadRuntimeUpdate } from '../../contracts/records/hosts/hostEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { createTestStore, TEST_NOW, testThread } from '../app/testStore.ts'
import { retainSideChatThread } from '../app/sideChats.ts'
import { mergeIncomingThreadRow } from './mergeIncomingThreadRow.ts'
import { reconcileSnapshotThread } from './threadStatus.ts'

/**
 * Times are ISO strings of one format in UTC, so comparing them as text also orders them by time.
 */
const EARLIER = '2026-03-01T11:00:00.000Z'
/**
 * Without arguments this is the plain idle report, the one that can end a turn and that a pending
 * message can overrule.
 */
const report = (fields: Partial<ThreadRuntimeUpdate>): ThreadRuntimeUpdate => ({
  status: 'idle',
  attention: 'none',
  canResumeWithConfig: false,
  ...fields,
})
/**
 * `fields` come last, so a test can replace the status and still have a turn that started at
 * `EARLIER`.
 */
const working = (id: string, fields: Partial<Thread> = {}) =>
  testThread(id, { status: 'working', attention: 'working', activeTurnStartedAt: EARLIER, ...fields })

describe('a message that is being sent', () => {
  // Sets up a visible working thread with one held input and the message `user-1` shown ahead of
  // the host. Because the thread is visible, a turn that ends here gives `idle` and not
  // `finished`.
  async function sendTo(threadId: string, fields: Partial<Thread> = {}) {
    const store = await createTestStore({
      threads: [working(threadId, fields)],
      view: { kind: 'thread', panes: [threadId] },
    })
    const release = store.getState().holdPendingInput(threadId)
    store.getState().noteOptimisticUserMessage(threadId, 'user-1')
    return {
      store,
      release,
      // Reports build on each other, as all calls of one test share the store.
      statusAfter: (update: ThreadRuntimeUpdate) => {
        store.getState().updateThreadRuntime(threadId, update)
        return store.getState().threads[0]?.status
      },
    }
  }

  // The plain idle report may predate the message, so the local status wins.
  // `forceCloseActiveTurn` skips that merge, and the same idle status is then accepted.
  it('keeps the thread working despite older reports of the host', async () => {
    const { statusAfter } = await sendTo('t1')
    expect(statusAfter(report({}))).toBe('working')
    expect(statusAfter(report({ forceCloseActiveTurn: true }))).toBe('idle')
  })

  // A status other than `idle` is taken as reported, even with a message pending. The merge then
  // treats the row's `working` as proof that the host has taken over, and clears the pending
  // launch.
  it('is no longer pending when the host reports the thread as busy', async () => {
    const { statusAfter, store } = await sendTo('t1')
    expect(statusAfter(report({ status: 'needs_reply', attention: 'needs_reply' }))).toBe('needs_reply')
    expect(statusAfter(report({ status: 'working' }))).toBe('working')
    const row = working('t1')
    expect(mergeIncomingThreadRow(store.getState(), row, row).pending).toEqual({})
  })

  // The first `release` is called twice on purpose. If each call counted, two calls would use up
  // both holds, and the idle report would end the turn while the other message is still being
  // sent.
  it('keeps the thread working until all pending messages have been sent', async () => {
    const { statusAfter, store, release } = await sendTo('t1')
    const releaseOther = store.getState().holdPendingInput('t1')
    release()
    release()
    expect(statusAfter(report({}))).toBe('working')
    releaseOther()
    expect(statusAfter(report({}))).toBe('idle')
  })

  // Without `user-1` in the history, the launch remains unconfirmed and the local `working` is
  // kept. With it, nothing is left pending and the row's own `idle` is used.
  it.each([
    ['is not confirmed by a history without it', ['a'], 'working'],
    ['is confirmed by a history that contains it', ['a', 'user-1'], 'idle'],
  ])('%s', async (_name, items, status) => {
    const { store } = await sendTo('t1')
    const evidence = { runtimeItems: items.map((id) => ({ id })) }
    const row = testThread('t1')
    expect(mergeIncomingThreadRow(store.getState(), working('t1'), row, evidence).thread.status).toBe(status)
  })

  // The empty history passed to the merge can't confirm `user-1`. The result is `idle` only
  // because its arrival was noted before the transcript was cleared.
  it('counts as delivered if it was in a transcript that is being reloaded', async () => {
    const { store } = await sendTo('t1')
    const item = { id: 'user-1', type: 'user_message', state: 'completed', payload: {}, streams: {} } as const
    store.getState().hydrateThreadRuntimeItems('t1', [item])
    store.getState().clearThreadRuntimeEvents('t1')
    const merged = mergeIncomingThreadRow(store.getState(), working('t1'), testThread('t1'), {
      runtimeItems: [],
    })
    expect(merged.thread.status).toBe('idle')
  })
})

describe('a status report of the host', () => {
  // The turn starts at the time of the report, not at the row's earlier `updatedAt`.
  it('starts the turn of a thread whose agent was launching', async () => {
    const store = await createTestStore({
      threads: [testThread('t1', { status: 'launching', updatedAt: EARLIER })],
    })
    store.getState().updateThreadRuntime('t1', report({ status: 'working', attention: 'working' }))
    expect(store.getState().threads[0]?.activeTurnStartedAt).toBe(TEST_NOW)
  })

  // `turnWaitedMs` is a total for the turn, not an amount to add: 1000 reported twice must give
  // 1000, not 2000. The next turn's report has no such value, so the old one must not carry over.
  it('records how long a turn waited for the user, and resets that for the next turn', async () => {
    const store = await createTestStore({ threads: [working('t1', { status: 'needs_reply' })] })
    const { updateThreadRuntime } = store.getState()
    const answered = report({ status: 'working', turnWaitedMs: 1000 })
    updateThreadRuntime('t1', answered)
    // A host may repeat a report after a reconnect.
    updateThreadRuntime('t1', answered)
    updateThreadRuntime('t1', report({ status: 'finished' }))
    expect(store.getState().runtimeCompletedTurnsByThread['t1']).toMatchObject([{ waitedMs: 1000 }])
    updateThreadRuntime('t1', report({ status: 'working' }))
    expect(store.getState().threads[0]?.turnWaitedMs).toBeUndefined()
  })

  // Both cases get the same idle report for a working thread. Only visibility differs, and it
  // decides whether the result counts as already seen.
  it.each([
    ['a visible thread', { kind: 'thread', panes: ['t1'] }, 'idle'],
    ['a thread that is not visible', { kind: 'home' }, 'finished'],
  ] as const)('ends the turn of %s', async (_name, view, status) => {
    // The panes are copied because `as const` makes them readonly.
    const store = await createTestStore({
      threads: [working('t1')],
      view: view.kind === 'thread' ? { kind: 'thread', panes: [...view.panes] } : view,
      runtimeItemIdsByThread: { t1: ['u', 'a'] },
      runtimeItemsByIdByThread: {
        t1: {
          u: { id: 'u', type: 'user_message', state: 'completed', payload: {}, streams: {} },
          a: { id: 'a', type: 'assistant_message', state: 'completed', payload: {}, streams: {} },
        },
      },
    })
    store.getState().updateThreadRuntime('t1', report({}))
    expect(store.getState().threads[0]).toMatchObject({
      status,
      lastTurnStartedAt: EARLIER,
      lastTurnEndedAt: TEST_NOW,
    })
    // The key itself must be gone; a key holding `undefined` would fail this check.
    expect(store.getState().threads[0]).not.toHaveProperty('activeTurnStartedAt')
    // Recorded turns hold milliseconds, while the row holds ISO strings. The turn is anchored to
    // the assistant's message `a`, the later of the two items.
    expect(store.getState().runtimeCompletedTurnsByThread.t1).toMatchObject([
      { startedAt: Date.parse(EARLIER), endedAt: Date.parse(TEST_NOW), anchorItemId: 'a' },
    ])
  })

  // The thread is retained before the store exists, so this lasts beyond the store and has to be
  // released at the end.
  it('marks the finished turn of a side chat as seen', async () => {
    const release = retainSideChatThread('side')
    const store = await createTestStore({ threads: [working('side')] })
    store.getState().updateThreadRuntime('side', report({}))
    expect(store.getState().threads[0]?.status).toBe('idle')
    release()
  })

  // The report also carries an error and a configuration, which would show if it got through.
  // Comparing the state by identity proves that nothing was written at all.
  it('is ignored if it is about an agent that the thread no longer uses', async () => {
    const store = await createTestStore({ threads: [testThread('t1')] })
    const before = store.getState()
    store
      .getState()
      .updateThreadRuntime('t1', report({ agentKind: 'claude', config: { model: 'x' }, status: 'error' }))
    expect(store.getState()).toBe(before)
  })

  // The order of the reports matters. A second error without a message keeps the text `no credit`,
  // and only the later idle report removes it.
  it('reopens a done thread when its agent works, and removes an error once it is resolved', async () => {
    const store = await createTestStore({
      threads: [testThread('t1', { done: true, doneAt: EARLIER, interruptedTurn: { reason: 'restart' } })],
    })
    const after = (fields: Partial<ThreadRuntimeUpdate>) => {
      store.getState().updateThreadRuntime('t1', report(fields))
      return store.getState().threads[0]
    }
    const busy = after({ status: 'working' })
    expect(busy).toMatchObject({ done: false, updatedAt: TEST_NOW })
    expect(busy).not.toHaveProperty('doneAt')
    expect(busy).not.toHaveProperty('interruptedTurn')
    after({ status: 'error', errorMessage: 'no credit' })
    expect(after({ status: 'error' })?.errorMessage).toBe('no credit')
    expect(after({})).not.toHaveProperty('errorMessage')
  })
})

describe('the list of running threads from the host', () => {
  // `newer` is absent from both the snapshots and `known`, so it stands for a thread added after
  // the host was asked, and keeps its status and launch configuration. `gone` is known but not
  // running, so it loses both. `running` takes its status and configuration from the snapshot.
  it('marks missing threads as inactive, but not launching, newer or remote ones', async () => {
    const terminal = { presentationMode: 'terminal' } as const
    const store = await createTestStore({
      threads: [
        working('gone', terminal),
        working('launching', { ...terminal, status: 'launching' }),
        working('remote', { ...terminal, remoteServerId: 'desk' }),
        working('server', { threadStatusSource: 'server' }),
        working('newer', terminal),
        working('running', terminal),
      ],
      runtimeLaunchConfigByThreadId: { gone: { model: 'a' }, newer: { model: 'b' } },
    })
    const known = new Set(['gone', 'launching', 'remote', 'server', 'running'])
    const running = {
      ...report({ status: 'needs_approval', launchConfig: { model: 'c' } }),
      threadId: 'running',
    }
    store.getState().reconcileRuntimeSnapshots([running], known)
    // The statuses are listed in the order of the threads above.
    expect(store.getState().threads.map(({ status }) => status)).toEqual([
      'inactive',
      'launching',
      'working',
      'working',
      'working',
      'needs_approval',
    ])
    expect(store.getState().runtimeLaunchConfigByThreadId).toEqual({
      newer: { model: 'b' },
      running: { model: 'c' },
    })
  })

  // `t2` is in neither the snapshots nor the known ids, so its entries in both records must
  // survive.
  it("doesn't change threads that the host was not asked about", async () => {
    const store = await createTestStore({
      threads: [testThread('t1'), testThread('t2')],
      runtimeLaunchConfigByThreadId: { t2: { model: 'a' } },
      threadMentionToolsAvailableByThreadId: { t2: true },
    })
    store.getState().reconcileRuntimeSnapshots([{ ...report({}), threadId: 't1' }], new Set(['t1']))
    expect(store.getState()).toMatchObject({
      runtimeLaunchConfigByThreadId: { t2: { model: 'a' } },
      threadMentionToolsAvailableByThreadId: { t2: true },
    })
  })
})

describe("the host's record of a thread without a running turn", () => {
  // Each case lists the local status, the row's status, the row's `updatedAt` and the expected
  // status. A local `idle` holds against `finished` only while the row is no newer than the local
  // thread. A local `working` has no such protection, because no message is pending.
  it.each([
    ['does not mark an unread turn as read', 'finished', 'idle', EARLIER, 'finished'],
    ['does not mark a read turn as unread', 'idle', 'finished', EARLIER, 'idle'],
    [
      'marks the thread as unread if another turn has ended since',
      'idle',
      'finished',
      '2026-03-02T00:00:00.000Z',
      'finished',
    ],
    ['ends the working status', 'working', 'idle', EARLIER, 'idle'],
  ] as const)('%s', (_name, localStatus, rowStatus, updatedAt, status) => {
    const local = testThread('t1', { status: localStatus })
    const row = testThread('t1', { status: rowStatus, updatedAt })
    expect(reconcileSnapshotThread(local, row, {}).thread.status).toBe(status)
  })

  // The local turn ended at `EARLIER`. A row with the same end time covers that turn, so its
  // `idle` means seen; a row from 2025 is about an older turn and says nothing about this one.
  it.each([
    ['marks the last turn as read if it was seen on another device', EARLIER, 'idle'],
    [
      'keeps the last turn unread if only an earlier one was seen on another device',
      '2025-01-01T00:00:00.000Z',
      'finished',
    ],
  ])('%s', (_turn, lastTurnEndedAt, status) => {
    const local = testThread('t1', { status: 'finished', lastTurnEndedAt: EARLIER })
    const row = testThread('t1', { status: 'idle', lastTurnEndedAt })
    expect(reconcileSnapshotThread(local, row, {}).thread.status).toBe(status)
  })

  // The host's end time, 11:30, has to be stored instead of this window's clock. The row then
  // carries an equal time and counts as covering the turn, whereas a later local time would keep
  // it unread.
  it('marks a turn as read that was seen on another device, even if the clocks differ', async () => {
    const store = await createTestStore({ threads: [working('t1')], view: { kind: 'home' } })
    const completedTurn = { startedAt: EARLIER, endedAt: '2026-03-01T11:30:00.000Z', anchorItemId: null }
    store.getState().updateThreadRuntime('t1', report({ completedTurn }))
    const [local] = store.getState().threads
    expect(local?.status).toBe('finished')
    const row = testThread('t1', { status: 'idle', lastTurnEndedAt: completedTurn.endedAt })
    expect(reconcileSnapshotThread(local!, row, {}).thread.status).toBe('idle')
  })

  // Expects the row object itself, not an equal copy, so a merge that adds nothing must not create
  // a new object.
  it('is used unchanged if this window has no newer data', () => {
    const row = testThread('t1', { title: 'renamed' })
    expect(reconcileSnapshotThread(testThread('t1'), row, {}).thread).toBe(row)
  })
})
