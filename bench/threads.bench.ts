/*
 * Measures what a window does for its visible threads: events become items, and items become what the user
 * sees. Agents write faster than anybody reads, and 20 of them may work at once.
 */
import type { RuntimeEvent, RuntimeEventBatch } from '../renderer/contracts/records/threads/runtimeEvent.ts'
import { createTestStore, testThread } from '../renderer/state/app/testStore.ts'
import { selectFinalAnswerProjection } from '../renderer/state/conversation/projection/finalAnswers.ts'
import { selectThreadPlanDock } from '../renderer/state/conversation/projection/planDock.ts'
import { selectTimelineEntries } from '../renderer/state/conversation/projection/selectTimelineEntries.ts'
import { workEvent } from './workEvent.ts'

const DELTAS_PER_SECOND = 200_000
/**
 * This limit and the next are for a single update with the reading after it. They apply to the
 * median of 400 rounds.
 */
const DELTA_LIMIT_US = 50
const STRUCTURAL_LIMIT_US = 1000
/**
 * The maximum number of events that a window applies at once. It then checks whether there is time for more.
 */
const EVENTS_PER_PASS = 512
const PASS_LIMIT_MS = 8

for (const threads of [1, 20]) await measureStreaming(threads)
await measureLongThread(10_000)
await measureLongStream()

/**
 * Measures agents that write answers, with a tool call every 100 words. After each 512 events, the
 * window reads its threads.
 */
async function measureStreaming(threadCount: number): Promise<void> {
  const ids = Array.from({ length: threadCount }, (_, index) => `t${index}`)
  const { store, look } = await createWindow(ids)
  // Creates all events before the clock starts, so that the times contain only the work of the
  // window.
  const passes = Array.from({ length: 400 }, (_, pass) => makePass(ids, pass))
  const events = passes.flat().reduce((sum, batch) => sum + batch.events.length, 0)
  const times = passes.map((batches) =>
    measure(() => {
      store.getState().applyRuntimeEventBatches(batches)
      look()
    }),
  )
  const total = times.reduce((sum, time) => sum + time, 0)
  // The times are in milliseconds: 204,800 events in 1,024 ms are 200,000 a second, which just
  // reaches the goal.
  const perSecond = (events / total) * 1000
  report(`events a second, ${threadCount} threads`, perSecond, '', perSecond >= DELTAS_PER_SECOND)
  // Ignore the slowest passes, which only show that other programs were busy.
  const slow = times.sort((a, b) => b - a)[Math.floor(times.length / 20)]!
  // The times are sorted from slow to fast, so index 20 of 400 is the 21st slowest pass. The 20
  // slower ones may exceed the limit.
  report(`  95 of 100 passes of ${EVENTS_PER_PASS} events take less than`, slow, 'ms', slow <= PASS_LIMIT_MS)
}

function makePass(ids: readonly string[], pass: number): RuntimeEventBatch[] {
  // Rounds up, so a pass can be slightly larger than 512: 20 threads get 26 events each, 520 in
  // total. The numbers of a thread continue from pass to pass, so its second pass has 26 to 51.
  const perThread = Math.ceil(EVENTS_PER_PASS / ids.length)
  return ids.map((threadId) => ({
    threadId,
    events: Array.from({ length: perThread }, (_, index) => workEvent(threadId, pass * perThread + index)),
  }))
}

async function measureLongThread(itemCount: number): Promise<void> {
  const { store, look } = await createWindow(['t'])
  const types = [
    'user_message',
    'reasoning',
    'tool_call',
    'command_execution',
    'tool_call',
    'assistant_message',
  ]
  const { applyRuntimeEvents, hydrateThreadCompletedTurns } = store.getState()
  applyRuntimeEvents(
    't',
    Array.from({ length: itemCount }, (_, index) => started(`i${index}`, types[index % types.length]!)),
  )
  // Each turn spans 60 items and is anchored at an `assistant_message`: `i5`, `i65` and so on,
  // because 60 is a multiple of the six types. `Array.from` cuts the length 166.67 to 166, so the
  // last anchor is `i9905` and the final 40 items belong to no turn.
  const turns = Array.from({ length: itemCount / 60 }, (_, index) => ({
    startedAt: index * 1000,
    endedAt: index * 1000 + 900,
    anchorItemId: `i${index * 60 + 5}`,
  }))
  hydrateThreadCompletedTurns('t', turns)
  // Reads the whole thread once outside the clock, so that the first round isn't charged for it.
  look()
  applyRuntimeEvents('t', [
    started('answer', 'assistant_message'),
    started('sub-agent', 'tool_call', { isSubAgent: true }),
  ])

  // Applies one event per round and reads the thread after it. The event is built before the clock
  // starts. The median, here the 201st of 400 sorted times, keeps single interruptions out of the
  // result, and the factor 1000 turns 0.03 ms into 30 µs.
  const once = (name: string, limit: number, event: (round: number) => RuntimeEvent) => {
    const times = Array.from({ length: 400 }, (_, round) => {
      const events = [event(round)]
      return measure(() => {
        applyRuntimeEvents('t', events)
        look()
      })
    })
    const typical = times.sort((a, b) => a - b)[200]! * 1000
    report(`${name} in a thread of ${itemCount} items`, typical, 'µs', typical <= limit)
  }
  once('a word', DELTA_LIMIT_US, () => delta('answer', 'word '))
  // Creates `n0` to `n399`. The next two measurements update and then complete the same items, so
  // the three must keep this order.
  once('a new tool call', STRUCTURAL_LIMIT_US, (round) => started(`n${round}`, 'tool_call'))
  once('news of a tool call', STRUCTURAL_LIMIT_US, (round) => ({
    type: 'item.updated',
    threadId: 't',
    itemId: `n${round}`,
    payload: { status: 'running' },
  }))
  once('the end of a tool call', STRUCTURAL_LIMIT_US, (round) => ({
    type: 'item.completed',
    threadId: 't',
    itemId: `n${round}`,
  }))
  once('a step of a sub-agent', STRUCTURAL_LIMIT_US, (round) => ({
    ...started(`s${round}`, 'tool_call'),
    parentItemId: 'sub-agent',
  }))
}

/** Measures a command that never stops printing. */
async function measureLongStream(): Promise<void> {
  const { store, look } = await createWindow(['t'])
  const { applyRuntimeEvents } = store.getState()
  applyRuntimeEvents('t', [started('c', 'command_execution')])
  // Makes the output long before the measurement, because the cost of adding to a long text is
  // what matters here.
  applyRuntimeEvents('t', [delta('c', 'x'.repeat(4_300_000), 'command_output')])
  // Has 7 × 140 + 1 = 981 characters, so 1000 rounds lengthen the output from 4,300,000 to
  // 5,281,000.
  const line = `${'output '.repeat(140)}\n`
  const times = Array.from({ length: 1000 }, () =>
    measure(() => {
      applyRuntimeEvents('t', [delta('c', line, 'command_output')])
      look()
    }),
  )
  const average = (times.reduce((sum, time) => sum + time, 0) / times.length) * 1000
  report('1 KB more of an endless output', average, 'µs', average <= 250)
  // Has no limit: `true` means that this value is printed but can't fail the run.
  report('  the slowest of 1000', Math.max(...times), 'ms', true)
}

/** Returns a store with these threads, and a function that reads what a window would show of all of them. */
async function createWindow(ids: readonly string[]) {
  const store = await createTestStore({ threads: ids.map((id) => testThread(id, { status: 'working' })) })
  // Fetches the state anew on each call, so that it contains the events just applied. The results
  // are dropped, because only the work of the selectors counts. The plan comes first, because the
  // timeline needs the id of its source item, if there is one.
  const look = () => {
    const state = store.getState()
    for (const id of ids) {
      const plan = selectThreadPlanDock(state, id)
      selectTimelineEntries(state, id, plan?.sourceItemId)
      selectFinalAnswerProjection(state, id)
    }
  }
  return { store, look }
}

/**
 * The thread is fixed, so this and `delta` fit only the windows that were created with the single
 * thread `t`.
 */
function started(itemId: string, itemType: string, payload: Record<string, unknown> = {}) {
  return {
    type: 'item.started' as const,
    threadId: 't',
    itemId,
    itemType,
    payload: { name: 'Read', ...payload },
  }
}

function delta(itemId: string, text: string, stream = 'assistant_text'): RuntimeEvent {
  return { type: 'content.delta', threadId: 't', itemId, stream, delta: text }
}

/**
 * `work` must be synchronous, because a returned promise would not be awaited.
 */
function measure(work: () => void): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

/**
 * The caller decides `isFine` from the exact value, so 8.04 ms is printed as 8 ms and still marked
 * as too slow. `trimEnd` removes the space that an empty unit leaves.
 */
function report(name: string, value: number, unit: string, isFine: boolean): void {
  const digits = unit === 'ms' ? 1 : 0
  const shown = value.toLocaleString('en', { maximumFractionDigits: digits })
  console.log(`${name}: ${shown} ${unit}`.trimEnd() + (isFine ? '' : ' (too slow)'))
  if (!isFine) process.exitCode = 1
}
