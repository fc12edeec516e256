import { ThreadSnapshotSchema, type ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { estimateValueBytes } from '../../runtime/history/estimateValueBytes.ts'
import type { BrowserThreadSnapshotCache, OlderHistoryPage } from '../../threads/ports.ts'
import { BrowserCache } from './BrowserCache.ts'

/*
 * Caches the newest part of open conversations, so that a page can show them immediately after a reload, even
 * without their host.
 */

const MAX_SIZE = 16 * 1024 * 1024

const cache = new BrowserCache({
  database: 'quorvane-browser-cache',
  version: 2,
  store: 'threadSnapshots',
  keyPath: 'threadId',
  maxRecords: 20,
  maxCharacters: MAX_SIZE,
  sizeOf: (record) => {
    const { bytes, snapshot } = record as { bytes?: unknown; snapshot?: unknown }
    return typeof bytes === 'number' ? bytes : (JSON.stringify(snapshot) ?? '').length
  },
})

export async function readThreadSnapshot(threadId: string): Promise<ThreadSnapshot | undefined> {
  return snapshotOf(await cache.read(threadId))
}

export const browserThreadSnapshots: BrowserThreadSnapshotCache = {
  read: readThreadSnapshot,
  store: (snapshot) => update(snapshot.thread.id, (cached) => mergeFreshSnapshot(cached, snapshot)),
  storeOlderPage: (threadId, page, isCurrent) =>
    update(threadId, (cached) => (isCurrent() ? mergeOlderPage(cached, page) : undefined)),
}

/**
 * Deletes a cached conversation. Call when the thread was deleted, so that none of it stays on this device.
 */
export function forgetThreadSnapshot(threadId: string): Promise<void> {
  return cache.write(threadId, () => null)
}

/** Adds older items from the cache to a conversation that was just read, if both overlap. */
export function mergeFreshSnapshot(
  cached: ThreadSnapshot | undefined,
  fresh: ThreadSnapshot,
): ThreadSnapshot {
  const [first] = fresh.runtimeItems
  const isWhole = fresh.runtimeNextCursor === null || !first || first.type === 'goal'
  if (cached?.thread.id !== fresh.thread.id || isWhole) return fresh
  const joint = cached.runtimeItems.findIndex(({ id }) => id === first.id)
  if (joint <= 0) return fresh
  const freshIds = new Set(fresh.runtimeItems.map(({ id }) => id))
  const older = cached.runtimeItems.slice(0, joint).filter(({ id }) => !freshIds.has(id))
  const runtimeItems = [...older, ...fresh.runtimeItems]
  if (estimateValueBytes(runtimeItems) > MAX_SIZE) return fresh
  return { ...fresh, runtimeItems, runtimeNextCursor: cached.runtimeNextCursor }
}

/**
 * Adds a page of older items to a cached conversation. Returns undefined if the page doesn't directly precede
 * it.
 */
export function mergeOlderPage(
  cached: ThreadSnapshot | undefined,
  { items, nextCursor, beforePosition, boundaryItemId }: OlderHistoryPage,
): ThreadSnapshot | undefined {
  const isCursorValid =
    nextCursor === null ||
    (Number.isSafeInteger(nextCursor) && nextCursor >= 0 && nextCursor < beforePosition)
  if (!cached || !isCursorValid) return undefined
  // The first item is the current goal, if there is one, wherever it belongs in the history. Skip it when
  // looking for the oldest item.
  const found = cached.runtimeItems.findIndex(({ type }) => type !== 'goal')
  const start = found < 0 ? cached.runtimeItems.length : found
  const [leadingGoals, held] = [cached.runtimeItems.slice(0, start), cached.runtimeItems.slice(start)]

  let older = items
  if (boundaryItemId !== undefined) {
    const end = items.findIndex(({ id }) => id === boundaryItemId)
    if (held[0]?.id !== boundaryItemId || end < 0) return undefined
    older = items.slice(0, end)
  } else if (cached.runtimeNextCursor !== beforePosition) return undefined

  const pageIds = new Set(older.map(({ id }) => id))
  const known = new Set(held.map(({ id }) => id))
  const added = older.filter(({ id }) => !known.has(id) && known.add(id))
  const runtimeItems = [...leadingGoals.filter(({ id }) => !pageIds.has(id)), ...added, ...held]
  if (estimateValueBytes(runtimeItems) > MAX_SIZE) return undefined
  return { ...cached, runtimeItems, runtimeNextCursor: nextCursor }
}

function update(
  threadId: string,
  change: (cached: ThreadSnapshot | undefined) => ThreadSnapshot | undefined,
): Promise<void> {
  return cache.write(threadId, (held) => {
    const next = change(snapshotOf(held))
    if (!next) return undefined
    const snapshot = withoutSessionOptions(next)
    const bytes = JSON.stringify(snapshot).length
    return bytes > MAX_SIZE ? null : { threadId, snapshot, updatedAt: Date.now(), bytes }
  })
}

function snapshotOf(record: unknown): ThreadSnapshot | undefined {
  const stored = (record as { snapshot?: unknown } | undefined)?.snapshot
  const { data } = ThreadSnapshotSchema.safeParse(stored)
  return data && withoutSessionOptions(data)
}

/**
 * Removes the options of the agent's session, which will have ended when the cached conversation is shown.
 */
function withoutSessionOptions(snapshot: ThreadSnapshot): ThreadSnapshot {
  const { sessionConfigOptions: _ended, ...thread } = snapshot.thread
  return { ...snapshot, thread: thread as ThreadSnapshot['thread'] }
}
