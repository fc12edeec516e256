/*
 * Walks a thread's history backwards on its host, page by page, and yields single items from
 * newest to oldest. The cursor of a page and the page itself go into the next request, until a
 * null cursor marks the beginning. Items come out before older pages are read, so a consumer may
 * already hold some when an error is thrown.
 */
import type { HistoryItemsPage } from '../../contracts/records/threads/historyPages.ts'
import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { ports } from '../ports.ts'

const PAGE_SIZE = 500
const MAX_PAGES = 100
const TIME_LIMIT_MS = 15_000

/**
 * Reads a thread's whole history from its host, without adding it to the store. Throws if the history can't
 * be read to its beginning, so that the result is never incomplete.
 */
export async function* itemsNewestFirst(
  thread: Thread,
  { compactDetails = false } = {},
): AsyncGenerator<HostRuntimeItem> {
  const host = ports.owningHostAdapter(thread)
  if (!host) throw new Error('History connection unavailable')
  // One signal covers the whole walk, so the time that the consumer spends between items counts
  // too.
  const signal = AbortSignal.timeout(TIME_LIMIT_MS)
  let next: { beforePosition: number; after: HistoryItemsPage } | undefined
  for (let count = 0; count < MAX_PAGES; count += 1) {
    const request = {
      threadId: host.hostId,
      limit: PAGE_SIZE,
      ...NEGOTIATED_READ_LIMITS,
      compactDetails,
      signal,
      ...next,
    }
    const result = await host.withClient((client) => client.boundedThreadHistoryItems(request))
    if (!host.isCurrent()) throw new Error('History connection changed during the read')
    if (result.negotiation !== 'bounded') throw new Error('The host has no bounded conversation history')
    const { items, nextCursor } = result.page
    yield* items.toReversed()
    if (nextCursor === null) return
    // Positions must fall: after a read before 500, a cursor of 500 would request the same page
    // again.
    if (next && nextCursor >= next.beforePosition) throw new Error('History cursor did not advance')
    next = { beforePosition: nextCursor, after: result.page }
  }
  throw new Error('The history exceeds the page limit')
}
