/*
 * Builds runtime events for one fixed thread, runs them through the real reducer and reads the
 * result back in timeline order. A test starts from `threadState`, passes groups of events to
 * `play`, and checks the state with `itemsOf` or `itemLines`. A state returned by `play` can be
 * passed to it again to continue.
 */
import type { RuntimeEvent, RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { testThread } from '../../app/testStore.ts'
import { reduceRuntimeEventBatches, type ReduceEnv } from './reduce.ts'
import { emptyRuntimeState } from './runtimeSlice.ts'
import type { RuntimeItem, ThreadRuntimeState } from './types.ts'

/* For tests: a short notation for the events of one thread, and for the items that result from them. */

const threadId = 't'

/**
 * Without a parent, the event lacks the `parentItemId` key altogether, instead of holding
 * undefined.
 */
export const start = (
  itemId: string,
  itemType: string,
  payload: RuntimePayload = {},
  parentItemId?: string,
): RuntimeEvent => ({
  type: 'item.started',
  threadId,
  itemId,
  itemType,
  payload,
  ...(parentItemId && { parentItemId }),
})
export const update = (itemId: string, payload: RuntimePayload): RuntimeEvent => ({
  type: 'item.updated',
  threadId,
  itemId,
  payload,
})
export const done = (itemId: string, payload?: RuntimePayload): RuntimeEvent => ({
  type: 'item.completed',
  threadId,
  itemId,
  ...(payload && { payload }),
})
export const say = (itemId: string, delta: string, stream = 'assistant_text'): RuntimeEvent => ({
  type: 'content.delta',
  threadId,
  itemId,
  stream,
  delta,
})
export const think = (itemId: string, delta: string) => say(itemId, delta, 'reasoning_text')
export const turnStarted: RuntimeEvent = { type: 'turn.started', threadId }
export const turnEnded = (state: 'completed' | 'interrupted' = 'completed'): RuntimeEvent => ({
  type: 'turn.completed',
  threadId,
  state,
})
/** Returns all events of a finished item. */
export const whole = (itemId: string, itemType: string, payload: RuntimePayload = {}): RuntimeEvent[] => [
  start(itemId, itemType, payload),
  done(itemId),
]

export type TestState = ThreadRuntimeState & { threads: Thread[] }

/**
 * `runtime` overrides the empty state field by field, not deeply.
 */
export function threadState(
  thread: Partial<Thread> = {},
  runtime: Partial<ThreadRuntimeState> = {},
): TestState {
  return { ...emptyRuntimeState(), ...runtime, threads: [testThread(threadId, thread)] }
}

let lastId = 0
/**
 * The clock stands still, but ids count on across calls of `play`, so a test shouldn't expect a
 * certain id.
 */
const env: ReduceEnv = { now: () => Date.parse('2026-03-01T12:00:00.000Z'), newId: () => `${++lastId}` }

/** Returns the state after these events. Each group is applied as one batch. */
export function play(state: TestState, ...groups: RuntimeEvent[][]): TestState {
  // Each group sees the state left by the one before. Events may change item records in place, so
  // `before` is no reliable snapshot.
  return groups.reduce((before, events) => {
    return { ...before, ...reduceRuntimeEventBatches(before, [{ threadId, events }], env) }
  }, state)
}

export function itemsOf(state: TestState): RuntimeItem[] {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  return (state.runtimeItemIdsByThread[threadId] ?? []).map((id) => items[id]!)
}

/** Returns one line per item, such as "a assistant_message completed: Hello". */
export function itemLines(state: TestState): string[] {
  // An id such as `err-12` is shown as `err`, so a test needn't know its number. Several streams
  // are joined with `|`, and `payload.message` is used only if that gives no text.
  return itemsOf(state).map(({ id, type, state: lifecycle, streams, payload }) => {
    const text = Object.values(streams).join('|') || (payload.message as string | undefined)
    return `${id.replace(/^err-\d+/, 'err')} ${type} ${lifecycle}${text ? `: ${text}` : ''}`
  })
}
