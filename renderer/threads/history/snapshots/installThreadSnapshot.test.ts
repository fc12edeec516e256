/*
 * Checks how a snapshot is combined with what the window already shows. `TestThreadHost` plays the
 * host: `record` changes only its history, `emit` also sends the events to the window, and
 * `snapshot` captures the history at that moment. A snapshot taken before further events is
 * therefore late, and one taken after them is up to date. The tests install it directly, without a
 * read, and then look at the app store. Item events need `settle` before they show up there, while
 * status reports and questions to the user arrive at once.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { getRuntimeHistoryState } from '../../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  clearPendingHostThreadCreation,
  recordHostThreadCreation,
} from '../../../state/threads/hostThreadCreation.ts'
import { steerReportCount } from '../../../state/threads/followUpQueue.ts'
import { intakeSupervisorEvent } from '../../events/intakeSupervisorEvent.ts'
import { completed, said, shownItems, started, TestThreadHost, transcript } from '../../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../../testWindow.ts'
import { installThreadSnapshot } from './installThreadSnapshot.ts'
import { mergeSnapshotCompletedTurns } from './mergeSnapshotCompletedTurns.ts'

let host: TestThreadHost
beforeEach(() => {
  host = new TestThreadHost('t1', { status: 'working' })
  openTestWindow(host)
})
afterEach(closeTestWindow)

const ids = () => shownItems().map(({ id }) => id)
const history = () => getRuntimeHistoryState('t1')
const requestIds = () => useAppStore.getState().runtimeRequestsByThread.t1?.map(({ requestId }) => requestId)
/**
 * Tests pass `host.seq` as the last event that the window has seen. A snapshot taken before later
 * events is then behind that number, while a fresh one is not.
 */
const fromServer = (lastSeenEventSeq?: number) => ({ fromServer: true, lastSeenEventSeq })

describe('a snapshot that comes late', () => {
  it('does not overwrite items that have changed since', async () => {
    host.emit(started('a1'), said('a1', 'one '))
    // This snapshot has only "one " and no `a2`. Installing it over the newer items would cut the
    // text and drop `a2`, so the install has to decline and say why.
    const late = host.snapshot()
    host.emit(said('a1', 'two'), started('a2'))
    await settle()
    expect(installThreadSnapshot(late, fromServer(host.seq))).toEqual({
      installedAuthoritativeHistory: false,
      declinedForNewerLiveTail: true,
    })
    expect(transcript(shownItems())).toEqual(transcript(host.items))
  })

  it('still adds items that are older than the loaded ones', async () => {
    // The window doesn't get these events. It learns of `a2` only from the ones emitted below, so
    // `a1` can come only from the snapshot, whose `a2` has no text yet.
    host.record(started('a1'), completed('a1'), started('a2'))
    const late = host.snapshot()
    host.emit(started('a2'), said('a2', 'live'))
    await settle()
    expect(ids()).toEqual(['a2'])
    installThreadSnapshot(late, fromServer(host.seq))
    expect(ids()).toEqual(['a1', 'a2'])
    expect(shownItems()[1]?.streams.assistant_text).toBe('live')
  })

  it('does not revert a newer status of the thread', () => {
    // The snapshot still says `working`, while the window already knows that the thread is `idle`.
    const late = host.snapshot()
    host.report('idle')
    installThreadSnapshot(late, { fromServer: true, runtimeFramesHeld: true, lastSeenEventSeq: host.seq })
    expect(useAppStore.getState().threads[0]?.status).toBe('idle')
  })

  it('is refused when it is older than the switch to another agent', () => {
    useAppStore.setState({ threads: [{ ...host.thread, agentKind: 'claude' }] })
    useAppStore.getState().holdProviderSwitch('t1', host.thread.agentKind)
    // The host's thread keeps its earlier `agentKind`, so this snapshot still names the agent that
    // the window has switched away from. Installing it would undo the switch.
    host.record(started('a1'))
    expect(installThreadSnapshot(host.snapshot()).installedAuthoritativeHistory).toBe(false)
    expect(useAppStore.getState().threads[0]?.agentKind).toBe('claude')
  })
})

describe('a snapshot that is up to date', () => {
  it('keeps the objects of unchanged threads and items', async () => {
    host.emit(started('a1'), completed('a1'))
    await settle()
    const before = useAppStore.getState().threads
    const [item] = shownItems()
    installThreadSnapshot(host.snapshot(), fromServer(host.seq))
    // `toBe` compares identity. An equal copy would pass `toEqual`, but would look like a change
    // to whatever compares references.
    expect(useAppStore.getState().threads).toBe(before)
    expect(shownItems()[0]).toBe(item)
  })

  it('leaves a refused first message above the answers to later ones', () => {
    const message = {
      itemType: 'user_message',
      payload: { content: [], clientInputDelivery: 'failed' },
    } as const
    const refused = { type: 'item.started', threadId: 't1', itemId: 'u1', ...message } as const
    // The message goes straight into the store, so no snapshot from the host contains it. It has
    // to survive both installs and stay first, also when `a1` is already loaded and `a2` is added.
    useAppStore.getState().applyRuntimeEvent('t1', refused)
    host.record(started('a1'), completed('a1'))
    installThreadSnapshot(host.snapshot(), fromServer(host.seq))
    expect(ids()).toEqual(['u1', 'a1'])
    host.record(started('a2'))
    installThreadSnapshot(host.snapshot(), fromServer(host.seq))
    expect(ids()).toEqual(['u1', 'a1', 'a2'])
  })

  it('keeps the first message while it is unknown whether the host has received it', () => {
    host.thread = { ...host.thread, status: 'inactive' }
    // While this creation is pending, `u1` may be missing from the host only because the outcome
    // is unknown. After it is cleared below, the same snapshot counts as proof that the host
    // doesn't have the message, and `u1` is removed.
    recordHostThreadCreation('t1', { commandId: 'c1', replay: { userMessageItemId: 'u1' } })
    const payload = { content: [] }
    const message = {
      type: 'item.started',
      threadId: 't1',
      itemId: 'u1',
      itemType: 'user_message',
      payload,
    } as const
    useAppStore.getState().applyRuntimeEvent('t1', message)
    installThreadSnapshot(host.snapshot(), fromServer(host.seq))
    expect(ids()).toEqual(['u1'])

    clearPendingHostThreadCreation('t1')
    installThreadSnapshot(host.snapshot(), fromServer(host.seq))
    expect(ids()).toEqual([])
  })

  it('shows a pending steering message, unless the host has reported a change since', () => {
    const pendingSteer = { id: 's1', prompt: 'Left, please', stagedAt: 1 }
    // The count is taken before the install, as at the start of a read. The event below raises it,
    // so the second install with the same `read` no longer matches and must not bring the message
    // back.
    const read = { fromServer: true, steerReportsAtReadStart: steerReportCount('t1') }
    const shown = () => useAppStore.getState().pendingSteerByThreadId.t1
    installThreadSnapshot({ ...host.snapshot(), pendingSteer }, read)
    expect(shown()).toEqual(pendingSteer)
    intakeSupervisorEvent({ type: 'thread-pending-steer', threadId: 't1', pending: null })
    installThreadSnapshot({ ...host.snapshot(), pendingSteer }, read)
    expect(shown()).toBeUndefined()
  })

  it('does not show a thread as finished while the user is looking at it', () => {
    host.thread = { ...host.thread, status: 'finished' }
    installThreadSnapshot(host.snapshot())
    expect(useAppStore.getState().threads[0]?.status).toBe('idle')
  })

  it('is joined with older pages that are already loaded', () => {
    host.record(...['a1', 'a2', 'a3'].flatMap((id) => [started(id), completed(id)]))
    installThreadSnapshot(host.snapshot())
    host.record(started('a4'))
    // The smaller page leaves out the oldest items, which stay because they are already loaded.
    // The cursor stays null too, since the first install had reached the start of the history.
    host.pageSize = 2
    installThreadSnapshot(host.snapshot())
    expect(ids()).toEqual(['a1', 'a2', 'a3', 'a4'])
    expect(history().cursor).toBeNull()
  })

  it('shows a goal with an unknown position before the items of the snapshot', () => {
    host.record(started('a1'), started('a2'), started('a3'))
    installThreadSnapshot(host.snapshot({ runtimeNextCursor: 5 }))
    const goal = { id: 'g', type: 'goal', state: 'completed', payload: {}, streams: {} } as const
    // The goal takes the place of `a1` in the page. As its real position is unknown, it goes right
    // before `a2`, the first located item, and the loaded `a1` stays above it. The cursor remains
    // 5, that of the older loaded page, while 6 is kept with the goal.
    const { runtimeItems } = host.snapshot()
    installThreadSnapshot(
      host.snapshot({ runtimeItems: [goal, ...runtimeItems.slice(1)], runtimeNextCursor: 6 }),
    )
    expect(ids()).toEqual(['a1', 'g', 'a2', 'a3'])
    expect(history()).toMatchObject({
      cursor: 5,
      unlocatedControl: { id: 'g', beforeItemId: 'a2', cursor: 6 },
    })
  })

  it('shows the current state of a plan that is older than its items', () => {
    const plan = (step: string) => ({
      id: 'p',
      type: 'plan',
      state: 'updated',
      payload: { steps: [{ step }] },
    })
    // The plan comes only through `openItems`, not through the page's own items. Each install
    // therefore has to replace its steps, and an empty list has to remove it.
    const install = (step: string) => {
      const openItems = [{ ...plan(step), streams: {} }] as ThreadSnapshot['openItems']
      installThreadSnapshot(host.snapshot({ openItems, runtimeNextCursor: 5 }), fromServer(host.seq))
    }
    host.record(started('a1'), completed('a1'))
    install('Look')
    expect(ids()).toEqual(['p', 'a1'])
    expect(history().sparseControlIds).toEqual(new Set(['p']))
    host.record(started('a2'))
    install('Change')
    expect(ids()).toEqual(['p', 'a1', 'a2'])
    expect(shownItems()[0]?.payload.steps).toEqual([{ step: 'Change' }])
    // The turn ended without the window receiving any event.
    installThreadSnapshot(host.snapshot({ openItems: [], runtimeNextCursor: 5 }), fromServer(host.seq))
    expect(ids()).toEqual(['a1', 'a2'])
  })

  it('adds the turns of its page, and keeps those of older pages', () => {
    const turn = (minute: number) => ({
      startedAt: `2026-03-01T12:0${minute}:00.000Z`,
      endedAt: `2026-03-01T12:0${minute}:30.000Z`,
      anchorItemId: null,
    })
    installThreadSnapshot(host.snapshot({ completedTurns: [turn(1), turn(2)] }))
    // Turn 2 is in both pages and must count once, so turns 1 and 2 together with turns 2 and 3
    // make three.
    const next = host.snapshot({ completedTurns: [turn(2), turn(3)], completedTurnsNextCursor: 'more' })
    installThreadSnapshot(mergeSnapshotCompletedTurns(next, 't1'))
    expect(useAppStore.getState().runtimeCompletedTurnsByThread.t1).toHaveLength(3)
  })
})

describe('questions to the user', () => {
  const question = (requestId: string) =>
    ({ type: 'request.opened', requestId, requestType: 'permission', payload: {} }) as const
  // The form in which a snapshot carries an open question. It has to end up among the thread's
  // requests and not in the conversation, which is why the tests below expect no shown items.
  const asItem = (requestId: string) => ({
    id: `request-${requestId}`,
    type: 'pending_request',
    state: 'started' as const,
    payload: { requestId, requestType: 'permission', payload: {} },
    streams: {},
  })

  // The columns are the questions open in the window, those in the snapshot, those open when the
  // read began, and the expected result. A question that was open at the start but is gone from
  // the window has been answered, so the snapshot can't bring it back. One that is in the window
  // but wasn't open at the start is newer than the read, so it stays: with `r1` and `r2` open and
  // only `r1` reported, `r2` is kept.
  it.each([
    ['appears with a snapshot after a reload', [], ['r1'], [], ['r1']],
    [
      'replaces an answered one if it was asked while the connection was down',
      ['r1'],
      ['r2'],
      ['r1'],
      ['r2'],
    ],
    ['stays if it was asked while the snapshot was loading', ['r1', 'r2'], ['r1'], ['r1'], ['r1', 'r2']],
    ['does not reappear if it was answered while the snapshot was loading', [], ['r1'], ['r1'], []],
    ['stays if the host does not report open questions', ['r1'], [], ['r1'], ['r1']],
  ])('a question %s', (_what, open, reported, openAtReadStart, expected) => {
    host.emit(...open.map(question))
    host.thread = { ...host.thread, status: 'needs_approval' }
    installThreadSnapshot(host.snapshot({ runtimeItems: reported.map(asItem) }), {
      fromServer: true,
      openRequestIdsAtReadStart: new Set(openAtReadStart),
    })
    expect(requestIds() ?? []).toEqual(expected)
    expect(shownItems()).toHaveLength(0)
  })

  it('stay if an agent has left them open at the end of its turn', () => {
    host.thread = { ...host.thread, status: 'idle' }
    // The status alone would say that nothing is awaited, but a reported question counts as open
    // regardless.
    installThreadSnapshot(host.snapshot({ runtimeItems: [asItem('later')] }), { fromServer: true })
    expect(requestIds()).toEqual(['later'])
  })

  it('disappear when the thread waits for nothing, except those that arrived during the request', () => {
    host.emit(question('old'), question('new'))
    // Nothing is reported and the thread is `working`, so `old` is dropped. With `needs_approval`,
    // as in the last row of the table above, it would stay. `new` wasn't open when the read began,
    // so its absence from the snapshot proves nothing.
    installThreadSnapshot(host.snapshot(), { fromServer: true, openRequestIdsAtReadStart: new Set(['old']) })
    expect(requestIds()).toEqual(['new'])
  })
})
