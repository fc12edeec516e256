/*
 * Applies runtime events to the items of one thread, one event at a time. A start adds an item,
 * updates and completion merge payloads, and deltas change the text of a stream. A changed item
 * becomes a new object, but the record that holds it stays the same one, so the returned boolean
 * is what tells the caller about a change. The list of ids is touched only when an item is added,
 * moved or removed.
 */
import type { RuntimeEvent, RuntimeEventOf } from '../../../contracts/records/threads/runtimeEvent.ts'
import { isSubAgentToolCall, mergePayload } from './toolCalls.ts'
import { appendStreamText, replaceStreamText, settleStreams } from './streams.ts'
import type { RuntimeItem } from './types.ts'

export type ItemEvent = RuntimeEventOf<'item.started' | 'item.updated' | 'item.completed' | 'content.delta'>

export function isItemEvent(event: RuntimeEvent): event is ItemEvent {
  const { type } = event
  return (
    type === 'content.delta' ||
    type === 'item.updated' ||
    type === 'item.started' ||
    type === 'item.completed'
  )
}

/**
 * A thread while events are applied to it. `items` is the store's own object, and is changed in place. `ids`
 * is copied before its first change, and `ownsIds` is true from then on.
 */
export type ThreadDraft = { ids: string[]; ownsIds: boolean; items: Record<string, RuntimeItem> }

/** Returns whether anything changed. Events for items that don't exist are late, and change nothing. */
export function applyItemEvent(draft: ThreadDraft, event: ItemEvent, now: () => number): boolean {
  const { items } = draft
  const item = items[event.itemId]
  if (event.type === 'item.started') {
    // A second start for a known id never adds the id twice. It matters only if it replaces an
    // optimistic message.
    if (item) return takeHostCopy(draft, item, event)
    items[event.itemId] = startItem(event, now)
    ownIds(draft).push(event.itemId)
    return true
  }
  if (!item) return false
  switch (event.type) {
    case 'item.updated':
      items[item.id] = updateItem(item, event, now)
      return true
    case 'item.completed':
      // Reasoning that ends without visible text is removed rather than completed. Only the
      // streamed text counts; a payload in the completion event isn't considered.
      if (isBlankReasoning(item)) {
        delete items[item.id]
        const ids = ownIds(draft)
        // Relies on the id of every item being in the list. For a missing one, lastIndexOf gives
        // -1 and splice would remove the last id instead.
        ids.splice(ids.lastIndexOf(item.id), 1)
      } else {
        items[item.id] = completeItem(item, event, now)
      }
      return true
    case 'content.delta':
      items[item.id] = growStream(item, event)
      return true
  }
}

/**
 * Replaces a message that this window has shown optimistically by the host's copy, and moves it to where the
 * host has it.
 */
function takeHostCopy(
  draft: ThreadDraft,
  item: RuntimeItem,
  { payload }: RuntimeEventOf<'item.started'>,
): boolean {
  // `clientInputDelivery` marks the optimistic copy. The payload that replaces it lacks the mark,
  // so a repeated start stops here and changes nothing.
  if (!item.payload.clientInputDelivery || payload.clientInputDelivery) return false
  draft.items[item.id] = { ...item, payload }
  // With the ids a, m, b, the host's copy of m gives a, b, m. If m is already last, the list
  // needn't be copied.
  if (draft.ids.at(-1) !== item.id) {
    const ids = ownIds(draft)
    ids.splice(ids.lastIndexOf(item.id), 1)
    ids.push(item.id)
  }
  return true
}

function startItem(event: RuntimeEventOf<'item.started'>, now: () => number): RuntimeItem {
  const { itemId, itemType, payload, parentItemId } = event
  return {
    id: itemId,
    type: itemType,
    state: 'started',
    payload,
    streams: {},
    observedLive: true,
    ...(parentItemId && { parentItemId }),
    ...(isSubAgentToolCall(payload) && { startedAt: now() }),
  }
}

function updateItem(
  item: RuntimeItem,
  event: RuntimeEventOf<'item.updated'>,
  now: () => number,
): RuntimeItem {
  const payload = mergePayload(item.payload, event.payload)
  // A call may be recognizable as a sub-agent's only once its payloads are merged. Its start time
  // is set then, and later updates keep it.
  const isNewlyDelegated = item.startedAt === undefined && isSubAgentToolCall(payload)
  return { ...item, payload, state: inProgress(item), ...(isNewlyDelegated && { startedAt: now() }) }
}

function completeItem(
  item: RuntimeItem,
  event: RuntimeEventOf<'item.completed'>,
  now: () => number,
): RuntimeItem {
  // Spread first below, so that the new state and payload override its fields. `completedAt` is
  // set only for items that have a `startedAt`.
  const completed = item.streamRetention ? settleStreams(item) : item
  return {
    ...completed,
    state: 'completed',
    ...(item.startedAt !== undefined && { completedAt: now() }),
    ...(event.payload && { payload: mergePayload(item.payload, event.payload) }),
  }
}

function growStream(item: RuntimeItem, event: RuntimeEventOf<'content.delta'>): RuntimeItem {
  // With `replace`, the delta becomes the whole text; otherwise it's appended, and a stream not
  // seen before counts as empty. Retention is kept per stream and written only if it is a new
  // value.
  const { stream, delta, replace } = event
  const previous = item.streamRetention?.[stream]
  const { text, retention } = replace
    ? replaceStreamText(delta, previous)
    : appendStreamText(item.streams[stream] ?? '', delta, previous)
  return {
    ...item,
    state: inProgress(item),
    streams: { ...item.streams, [stream]: text },
    ...(retention &&
      retention !== previous && { streamRetention: { ...item.streamRetention, [stream]: retention } }),
  }
}

/**
 * An update or delta that arrives after completion still changes the item, but doesn't reopen it.
 */
const inProgress = (item: RuntimeItem) => (item.state === 'completed' ? 'completed' : 'updated')

function isBlankReasoning(item: RuntimeItem): boolean {
  return item.type === 'reasoning' && !/\S/.test(item.streams.reasoning_text ?? '')
}

function ownIds(draft: ThreadDraft): string[] {
  if (!draft.ownsIds) {
    draft.ids = [...draft.ids]
    draft.ownsIds = true
  }
  return draft.ids
}
