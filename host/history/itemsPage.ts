import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ItemStore } from './itemStore.ts'

export type ItemsPage = {
  /** Oldest first. */
  items: HostRuntimeItem[]
  /** The position before which there are older items, or null if there are none. */
  nextCursor: number | null
}

type Bounds = {
  before: number | undefined
  limit: number
  /** The most timeline rows to return, such as a screenful. Consecutive tool calls share one row. */
  entries: number | undefined
  maxBytes: number | undefined
}

/** Returns the newest items before a position, as many as the bounds allow. */
export function readItemsPage(items: ItemStore, threadId: string, bounds: Bounds): ItemsPage {
  const { before, limit, entries = Number.POSITIVE_INFINITY, maxBytes = Number.POSITIVE_INFINITY } = bounds
  const newestFirst: HostRuntimeItem[] = []
  let nextCursor: number | null = null
  let size = 0
  let shown = 0
  let wasActivity = false
  for (const placed of items.backwards(threadId, before)) {
    size += placed.size
    const isFull = newestFirst.length === limit || shown >= entries || size > maxBytes * SAFE_SHARE
    // An item that exceeds the limit is sent alone. Otherwise, clients could never load what is before it.
    if (isFull && newestFirst.length > 0) return { items: newestFirst.reverse(), nextCursor }
    newestFirst.push(placed.item)
    nextCursor = placed.position
    const isActivity = placed.item.parentItemId !== undefined || !ROWS_OF_THEIR_OWN.has(placed.item.type)
    if (!isActivity || !wasActivity) shown += 1
    wasActivity = isActivity
  }
  return { items: newestFirst.reverse(), nextCursor: null }
}

const ROWS_OF_THEIR_OWN: ReadonlySet<string> = new Set(['user_message', 'assistant_message', 'plan', 'error'])

/**
 * How much of the byte limit a page of history may use. Its size is counted in characters, some of which take
 * several bytes, and JSON adds more.
 */
const SAFE_SHARE = 0.4
