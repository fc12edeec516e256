/*
 * Disturbs the connection between a simulated host and the thread shown in the store, and expects
 * both to hold the same conversation in the end. Events passed to `emit` are sent to the window,
 * while `record` stands for events that it missed and can only get by reading the history again.
 * Pauses are mostly fractions of `answerDelayMs`, so that events fall before, during or after the
 * answer to such a read. The host, the store and the pipeline are shared by the steps of a test,
 * and are set up again for each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { retainThreadHistory } from '../history/retainThreadHistory.ts'
import { fillThreadPorts } from '../ports.ts'
import { completed, said, shownItems, started, TestThreadHost, transcript } from '../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../testWindow.ts'
import { getRuntimeEventPipeline, runtimeEventPipelineHooks } from './getRuntimeEventPipeline.ts'

const shownTurns = () => useAppStore.getState().runtimeCompletedTurnsByThread.t1
const hydration = () => useAppStore.getState().runtimeHydrationStatus.t1
/**
 * All words go to the same item. The space keeps them apart, so a lost or repeated word shows up
 * in the transcript.
 */
const word = (text: string) => said('a1', `${text} `)

let host: TestThreadHost
beforeEach(() => {
  host = new TestThreadHost('t1', { status: 'working' })
  openTestWindow(host)
})
afterEach(() => {
  // The hooks object is shared by the whole module. A hook left in it would also wrap the passes
  // of later tests.
  delete runtimeEventPipelineHooks.wrapFlush
  vi.restoreAllMocks()
  closeTestWindow()
})

function expectInStep() {
  expect(transcript(shownItems())).toEqual(transcript(host.items))
}

/** More events than the queue holds. */
const flood = () => host.emit(...Array.from({ length: 50_001 }, () => said('a1', '.')))

describe('a thread whose agent is writing', () => {
  // Text arrives before the first read, a quarter into it and three quarters into it. Each test
  // thus starts with a loaded thread that has already merged live text with an answer.
  beforeEach(async () => {
    host.emit(started('a1'), word('before'))
    const { ready } = retainThreadHistory('t1')
    await settle(host.answerDelayMs / 4)
    host.emit(word('while'))
    await settle(host.answerDelayMs / 2)
    host.emit(word('reading'))
    await settle()
    expect(await ready).toBe(true)
    expectInStep()
  })

  it.each<[string, () => void]>([
    ['too many events arrive at once', flood],
    ['its host resets the history', () => host.reset()],
    [
      'events are lost',
      () => {
        // The window receives neither the word nor the new item, so only the reload can bring
        // them.
        host.record(word('lost'), started('a2'))
        getRuntimeEventPipeline().recoverRuntimeHistory('t1')
      },
    ],
    [
      'the user reverts to a message that is not loaded',
      () => {
        // No item is called `gone`, so the point can't be found among the loaded items and the
        // thread has to be read again.
        host.emit({ type: 'runtime.truncated', itemId: 'gone', removedCompletedTurnAnchors: [] })
      },
    ],
    [
      'the user reverts to a loaded message',
      () => {
        // Adds a second item first, so that going back to `a1` has later content to deal with.
        host.emit(started('a2'), said('a2', 'regretted'))
        host.emit({ type: 'runtime.truncated', itemId: 'a1', removedCompletedTurnAnchors: [] })
      },
    ],
  ])('neither loses nor duplicates text when %s', async (_why, disturb) => {
    // The second round continues with the history that the first one left behind, so damage from
    // the first can't hide behind a new start.
    for (const tellsChanges of [false, true]) {
      host.tellsChanges = tellsChanges
      host.emit(word('just before'))
      disturb()
      // Sent without a pause, so this word meets the disturbance before a reload can have been
      // answered.
      host.emit(word('at once'))
      await settle(host.answerDelayMs / 4)
      host.emit(word('before the answer'))
      await settle(host.answerDelayMs / 2)
      host.emit(word('after the answer'))
      await settle(2000)
      expectInStep()
    }
  })

  it('stays complete after it has repeatedly overflowed the queue', async () => {
    // The floods come at 0, 1/3 and 2/3 of the answer delay, so the later two hit a reload that is
    // still waiting for its answer.
    for (let round = 0; round < 3; round++) {
      flood()
      await settle(host.answerDelayMs / 3)
    }
    await settle(20_000)
    expectInStep()
  })

  it('is reloaded correctly if only a part of a host message had been applied', async () => {
    host.tellsChanges = true
    // A clock that moves on each time it is read, and so uses up the time budget. The first pass therefore
    // ends in the middle of the message.
    let now = 0
    vi.spyOn(performance, 'now').mockImplementation(() => (now += 5))
    // The hook must run `flush` exactly once. Recovery is requested after it, because only then
    // has a part of the message been applied.
    runtimeEventPipelineHooks.wrapFlush = (flush) => {
      flush()
      getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    }
    host.emit(...Array.from({ length: 1000 }, (_, index) => word(String(index))))
    await settle()
    expectInStep()
  })

  it('is reloaded again if its host resets it just after answering', async () => {
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    // At three quarters of the delay the host has answered, but the window is still loading. The
    // answer is therefore outdated by the reset that follows.
    await settle(host.answerDelayMs * 0.75)
    host.emit(word('dropped by the reset'))
    host.reset()
    await settle(2000)
    expectInStep()
  })

  it('shows a failure after four retries, and can be reloaded then', async () => {
    const working = host.ports()
    // Each attempt gets the answer `stale`, so the retries run out. After 20 seconds the thread is
    // still pending, and after 60 in total it has failed.
    fillThreadPorts({ loadThreadHistoryFromHost: async () => ({ kind: 'stale' }) })
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle(20_000)
    host.emit(word('meanwhile'))
    expect(hydration()).toBe('pending')
    await settle(40_000)
    expect(hydration()).toBe('failed')

    fillThreadPorts(working)
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle()
    // Success removes the status. The word sent while loading was pending must be there as well.
    expect(hydration()).toBeUndefined()
    expectInStep()
  })

  it('is reloaded at once if the connection returns during a request that then fails', async () => {
    const working = host.ports()
    fillThreadPorts({
      loadThreadHistoryFromHost: () =>
        new Promise((resolve) => setTimeout(() => resolve({ kind: 'stale' }), 100)),
    })
    host.record(word('lost'))
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle(50)
    fillThreadPorts(working)
    // The first request still runs with the old port and fails at 100 ms. This call at 50 ms must
    // not be lost just because a request is in progress.
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle()
    expectInStep()
  })

  it('keeps a turn that ends while the thread is loading, even if the next one begins at once', async () => {
    host.endTurn()
    host.report('working')
    await settle()
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle(host.answerDelayMs * 0.75)
    // The turn ends after the host has answered, so the answer lacks it. It must survive when that
    // answer is applied.
    host.emit(word('end'), completed('a1'))
    host.endTurn()
    host.report('working')
    await settle()
    expect(shownTurns()).toEqual(host.turns)
    // Guards the comparison above, which would also pass if both sides lacked a turn.
    expect(host.turns).toHaveLength(2)
  })

  it('drops a turn that the user has undone, even if another one begins while the thread is loading', async () => {
    host.emit(started('a2'))
    host.endTurn()
    await settle()
    // Only recorded, so the window still shows the turn of `a2` until the reload tells it
    // otherwise.
    host.record({ type: 'runtime.truncated', itemId: 'a1', removedCompletedTurnAnchors: ['a2'] })
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle(host.answerDelayMs * 0.75)
    host.report('working')
    await settle()
    expect(shownTurns()).toEqual([])
  })

  it('keeps a message of the user that the host does not have yet', async () => {
    const { applyRuntimeEvent } = useAppStore.getState()
    // Written straight into the store, so the host knows nothing of this message and its answer
    // can't contain it.
    applyRuntimeEvent('t1', {
      type: 'item.started',
      threadId: 't1',
      itemId: 'user-1',
      itemType: 'user_message',
      payload: { content: [], clientInputDelivery: 'pending' },
    })
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle()
    expect(shownItems().map(({ id }) => id)).toEqual(['a1', 'user-1'])
    // The host now has the message under the same id. After another reload it must appear once,
    // not as a local and a host copy.
    host.emit(started('user-1', 'user_message'), completed('a1'))
    getRuntimeEventPipeline().recoverRuntimeHistory('t1')
    await settle()
    expectInStep()
  })
})

describe('random events and failures', () => {
  it.each(Array.from({ length: 20 }, (_, seed) => seed + 1))(
    'result in the same history as on the host (seed %i)',
    async (seed) => {
      // The seed fixes the choices and pauses, so a failing run can be repeated.
      const random = seededRandom(seed)
      const pick = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]!
      const { ready } = retainThreadHistory('t1')
      host.tellsChanges = random() < 0.5
      let lastItem = 0
      // Picks one of the three newest items: with `lastItem` at 5, that is `i5`, `i4` or `i3`. The
      // lower limit gives `i1` even before any item has started, so events for an unknown item
      // occur too.
      const openItem = () => `i${Math.max(1, lastItem - Math.floor(random() * 3))}`
      const steps: (() => void)[] = [
        () => host.emit(started(`i${++lastItem}`), said(`i${lastItem}`, 'a')),
        () => host.emit(said(openItem(), 'b'), said(openItem(), 'c')),
        () => host.emit(said(openItem(), 'd')),
        () => host.emit(completed(openItem())),
        () => host.reset(),
        () => getRuntimeEventPipeline().recoverRuntimeHistory('t1'),
        () => host.emit({ type: 'runtime.truncated', itemId: openItem(), removedCompletedTurnAnchors: [] }),
        () => {
          host.record(said(openItem(), 'lost'))
          getRuntimeEventPipeline().recoverRuntimeHistory('t1')
          getRuntimeEventPipeline().invalidateInFlightRecoveries()
        },
      ]
      // Half of the remaining 15% also falls on the first four of the eight steps. That leaves
      // 7.5% for the rare ones, or 4 to 5 of 60 steps on average.
      for (let count = 0; count < 60; count++) {
        // Choose from the first four steps most of the time, so that the others stay rare.
        pick(random() < 0.85 ? steps.slice(0, 4) : steps)()
        if (random() < 0.5) await settle(Math.floor(random() * 40))
      }
      await settle(120_000)
      await ready
      expectInStep()
    },
  )
})

/**
 * Returns numbers from 0 up to but not including 1, so an index computed from them stays within
 * its list. The bit operations keep the state a 32-bit integer.
 */
function seededRandom(seed: number): () => number {
  let state = seed * 2_654_435_761
  return () => {
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0
    return ((state ^ (state >>> 13)) >>> 0) / 2 ** 32
  }
}
