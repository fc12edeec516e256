import type {
  ContextUsage,
  RuntimeEvent,
  RuntimeEventBatch,
  RuntimeEventOf,
  RuntimePayload,
} from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { dropKey } from '../../app/recordKeys.ts'
import { applyItemEvent, isItemEvent, type ItemEvent, type ThreadDraft } from './applyItemEvent.ts'
import { reduceBackgroundTasks } from './backgroundTasks.ts'
import { coalesceContentDeltas } from './coalesceContentDeltas.ts'
import { logStructuralChange, recordItemsLineage } from './lineage.ts'
import { dropTrailingReasoning, replaceItems, truncateRuntimeAfterItem } from './removeItems.ts'
import { isAtRest, markTurnActivity } from './turnActivity.ts'
import type { RuntimeItem, RuntimeRequest, ThreadRuntimeState } from './types.ts'

/*
 * Applies the events of agents to the state that the timeline shows. To be fast, consecutive item events of a
 * thread create only one new map of all threads, and change the thread's item record in place.
 */

/** The part of the application store that is changed by events from agents. */
export type ReducedState = Omit<
  ThreadRuntimeState,
  'fileCheckpointsByThread' | 'fileCheckpointTurnsByThread' | 'runtimeHydrationStatus'
> & { threads: Thread[] }
export type RuntimePatch = Partial<ReducedState>
export type ReduceEnv = { now: () => number; newId: () => string }

const windowEnv: ReduceEnv = { now: () => Date.now(), newId: () => crypto.randomUUID() }

/**
 * An item's row changes when the item gets its first child. To find out whether a new child is the first,
 * only this many recent items are searched. If an earlier child isn't among them, the row is merely updated
 * without need.
 */
const NEAR_SIBLINGS = 32

/** The ids of the items that changed in one thread. Null if the change can't be described by ids. */
type Touched = Set<string> | null

export function reduceRuntimeEventBatches(
  state: ReducedState,
  batches: readonly RuntimeEventBatch[],
  env: ReduceEnv = windowEnv,
): RuntimePatch {
  let next = reducedFields(state)
  let hasChanged = false
  const changedItems = new Set<string>()
  const touchedByThread = new Map<string, Touched>()

  for (const { threadId, events } of batches) {
    const itemsBefore = next.runtimeItemsByIdByThread
    const joined = coalesceContentDeltas(events)
    for (let index = 0; index < joined.length;) {
      const run = itemEventsFrom(joined, index)
      const reduced =
        run.length > 0
          ? applyItemEvents(next, threadId, run, env)
          : reduceSingleEvent(next, threadId, joined[index]!, env)
      index += run.length || 1
      if (!reduced) continue
      hasChanged = true
      next = { ...next, ...reduced.patch }
      touchedByThread.set(threadId, mergeTouched(touchedByThread.get(threadId), reduced.touched))
    }
    if (next.runtimeItemsByIdByThread !== itemsBefore) changedItems.add(threadId)
  }

  if (!hasChanged) return {}
  if (changedItems.size > 0) {
    recordItemsLineage(state.runtimeItemsByIdByThread, next.runtimeItemsByIdByThread, changedItems)
  }
  return { ...next, runtimeStructuralVersionByThread: raiseVersions(next, touchedByThread) }
}

/**
 * Applies one event. The caller must increment `runtimeStructuralVersionByThread` afterwards, once for all
 * events that it applies together.
 */
export function reduceRuntimeEvent(
  state: ReducedState,
  threadId: string,
  event: RuntimeEvent,
  env: ReduceEnv = windowEnv,
): RuntimePatch {
  if (isItemEvent(event)) return applyItemEvents(state, threadId, [event], env)?.patch ?? {}
  switch (event.type) {
    case 'runtime.truncated':
      return truncateRuntimeAfterItem(state, threadId, event)
    case 'warning':
      return event.presentation === 'notice'
        ? appendErrorItem(state, threadId, { message: event.message, severity: 'warning' }, env)
        : {}
    case 'error': {
      const { message, reason } = event
      return appendErrorItem(state, threadId, { message, ...(reason !== undefined && { reason }) }, env)
    }
    case 'session.exited':
      return reduceBackgroundTasks(state, threadId, event.type, [])
    case 'background_tasks.changed':
      return reduceBackgroundTasks(state, threadId, event.type, event.tasks)
    case 'turn.started':
      return setTurnOpen(state, threadId, true)
    case 'turn.completed': {
      const wasCutOff = event.state === 'interrupted' || event.state === 'cancelled'
      return {
        ...setTurnOpen(state, threadId, false),
        ...(wasCutOff && dropTrailingReasoning(state, threadId)),
      }
    }
    case 'context.updated':
      return updateContextUsage(state, threadId, event.usage)
    case 'request.opened':
      return openRequest(state, threadId, event, env)
    case 'request.resolved':
      return resolveRequest(state, threadId, event.requestId)
    default:
      // Ignore session starts, usage, and events that only newer hosts send.
      return {}
  }
}

export function appendErrorItem(
  state: ReducedState,
  threadId: string,
  payload: RuntimePayload,
  env: ReduceEnv = windowEnv,
): RuntimePatch {
  const item: RuntimeItem = {
    id: `err-${env.newId()}`,
    type: 'error',
    state: 'completed',
    payload,
    streams: {},
  }
  const ids = [...(state.runtimeItemIdsByThread[threadId] ?? []), item.id]
  return replaceItems(state, threadId, ids, {
    ...state.runtimeItemsByIdByThread[threadId],
    [item.id]: item,
  })
}

type Reduced = { patch: RuntimePatch; touched: Touched }

/** Applies consecutive item events of one thread to one working copy. */
function applyItemEvents(
  state: ReducedState,
  threadId: string,
  events: readonly ItemEvent[],
  env: ReduceEnv,
): Reduced | null {
  const draft: ThreadDraft = {
    ids: state.runtimeItemIdsByThread[threadId] ?? [],
    ownsIds: false,
    items: state.runtimeItemsByIdByThread[threadId] ?? {},
  }
  const wasAtRest = isAtRest(state, threadId)
  let activity: RuntimePatch | null = null
  let hasChanged = false
  let isHandedOver = false
  let touched: Touched = new Set()
  for (const event of events) {
    if (!applyItemEvent(draft, event, env.now)) continue
    hasChanged = true
    if (event.type === 'item.started' && event.itemType === 'provider_handoff') isHandedOver = true
    const item = draft.items[event.itemId]
    // Streamed text normally adds no rows, so it isn't a structural change. But if the item is already
    // completed, its text can make a row appear.
    const isStructural = event.type !== 'content.delta' || item?.state === 'completed'
    if (isStructural) touched = touch(touched, event, draft)
    if (wasAtRest) activity ??= markTurnActivity(state, threadId, event, item, env.now)
  }
  if (!hasChanged) return null
  const patch: RuntimePatch = {
    runtimeItemsByIdByThread: { ...state.runtimeItemsByIdByThread, [threadId]: draft.items },
    ...(draft.ownsIds && {
      runtimeItemIdsByThread: { ...state.runtimeItemIdsByThread, [threadId]: draft.ids },
    }),
    // Forget how full the previous agent's context was. Only the next agent can report this for its own.
    ...(isHandedOver && { runtimeContextByThread: dropKey(state.runtimeContextByThread, threadId) }),
    ...activity,
  }
  return { patch, touched }
}

function touch(touched: Touched, event: ItemEvent, { ids, items }: ThreadDraft): Touched {
  // If an item was removed, a set of ids can't describe the change, so treat everything as changed.
  if (!touched || !items[event.itemId]) return null
  touched.add(event.itemId)
  if (event.type !== 'item.started' || !event.parentItemId) return touched
  // An item with children is shown in a row of its own. So if the new item is its parent's first child, the
  // parent's row changes, too.
  const siblings = ids.slice(-NEAR_SIBLINGS - 1, -1)
  const hadChildren = siblings.some((id) => items[id]?.parentItemId === event.parentItemId)
  if (!hadChildren) touched.add(event.parentItemId)
  return touched
}

function reduceSingleEvent(
  state: ReducedState,
  threadId: string,
  event: RuntimeEvent,
  env: ReduceEnv,
): Reduced | null {
  const patch = reduceRuntimeEvent(state, threadId, event, env)
  if (Object.keys(patch).length === 0) return null
  return { patch, touched: isStructuralEvent(event) ? null : new Set() }
}

function isStructuralEvent({ type }: RuntimeEvent): boolean {
  // Warnings that don't appear in the timeline change nothing, so they were already skipped.
  return type === 'turn.completed' || type === 'runtime.truncated' || type === 'error' || type === 'warning'
}

function itemEventsFrom(events: readonly RuntimeEvent[], start: number): ItemEvent[] {
  const run: ItemEvent[] = []
  for (let index = start; index < events.length; index++) {
    const event = events[index]!
    if (!isItemEvent(event)) break
    run.push(event)
  }
  return run
}

function mergeTouched(before: Touched | undefined, touched: Touched): Touched {
  if (before === undefined) return touched
  if (!before || !touched) return null
  for (const id of touched) before.add(id)
  return before
}

function raiseVersions(
  { runtimeStructuralVersionByThread: versions }: ReducedState,
  touchedByThread: ReadonlyMap<string, Touched>,
): Record<string, number> {
  let raised = versions
  for (const [threadId, touchedIds] of touchedByThread) {
    if (touchedIds?.size === 0) continue
    const version = (versions[threadId] ?? 0) + 1
    raised = { ...raised, [threadId]: version }
    logStructuralChange(threadId, { version, touchedIds })
  }
  return raised
}

function setTurnOpen(state: ReducedState, threadId: string, isOpen: boolean): RuntimePatch {
  const byThread = state.runtimeOpenTurnByThread
  return byThread[threadId] === isOpen ? {} : { runtimeOpenTurnByThread: { ...byThread, [threadId]: isOpen } }
}

function updateContextUsage(state: ReducedState, threadId: string, usage: ContextUsage): RuntimePatch {
  const byThread = state.runtimeContextByThread
  const previous = byThread[threadId]
  const next = { ...previous, ...usage }
  if (!usage.breakdown && previous?.breakdown) next.breakdown = previous.breakdown
  const isSame =
    previous?.usedTokens === next.usedTokens &&
    previous.maxTokens === next.maxTokens &&
    breakdownsEqual(previous.breakdown, next.breakdown)
  return isSame ? {} : { runtimeContextByThread: { ...byThread, [threadId]: next } }
}

function breakdownsEqual(a: ContextUsage['breakdown'] = [], b: ContextUsage['breakdown'] = []): boolean {
  return (
    a.length === b.length &&
    a.every((entry, index) => {
      const other = b[index]
      return entry.id === other?.id && entry.label === other.label && entry.tokens === other.tokens
    })
  )
}

function openRequest(
  state: ReducedState,
  threadId: string,
  { requestId, requestType, payload }: RuntimeEventOf<'request.opened'>,
  env: ReduceEnv,
): RuntimePatch {
  const byThread = state.runtimeRequestsByThread
  const others = (byThread[threadId] ?? []).filter((request) => request.requestId !== requestId)
  const request: RuntimeRequest = {
    requestId,
    threadId,
    requestType,
    payload,
    receivedAt: new Date(env.now()).toISOString(),
  }
  return { runtimeRequestsByThread: { ...byThread, [threadId]: [...others, request] } }
}

function resolveRequest(state: ReducedState, threadId: string, requestId: string): RuntimePatch {
  const byThread = state.runtimeRequestsByThread
  const requests = byThread[threadId] ?? []
  const others = requests.filter((request) => request.requestId !== requestId)
  return others.length === requests.length
    ? {}
    : { runtimeRequestsByThread: { ...byThread, [threadId]: others } }
}

function reducedFields(state: ReducedState): ReducedState {
  return {
    threads: state.threads,
    runtimeItemIdsByThread: state.runtimeItemIdsByThread,
    runtimeItemsByIdByThread: state.runtimeItemsByIdByThread,
    runtimeRequestsByThread: state.runtimeRequestsByThread,
    runtimeContextByThread: state.runtimeContextByThread,
    runtimeBackgroundTasksByThread: state.runtimeBackgroundTasksByThread,
    runtimeStructuralVersionByThread: state.runtimeStructuralVersionByThread,
    runtimeCompletedTurnsByThread: state.runtimeCompletedTurnsByThread,
    runtimeOpenTurnByThread: state.runtimeOpenTurnByThread,
  }
}
