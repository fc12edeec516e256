import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ItemStore } from './itemStore.ts'

export type ItemsPage = {
  /** Oldest first. */
  items: HostRuntimeItem[]
  /** The position before which older items lie, or null when there are none. */
  nextCursor: number | null
}

type Bounds = {
  before: number | undefined
  limit: number
  /** Enough rows to fill a screen: calls in a row show as one. */
  entries: number | undefined
  maxBytes: number | undefined
}

/** The newest items before a place, as many as the bounds allow. */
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
    // An item that is too large by itself still travels alone, or nobody could read on.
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

/** Sizes are counted in characters; some take more than one byte, and JSON adds its own. */
const SAFE_SHARE = 0.4
