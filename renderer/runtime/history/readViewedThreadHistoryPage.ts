import type { HistoryItemsPage } from '../../contracts/records/threads/historyPages.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { recordThreadRuntimeNotice } from './runtimeNotices.ts'
import { viewedThread, viewedThreadOnHost, type ViewedThread } from './viewedThreads.ts'

export interface HistoryPageRequest {
  /** The thread's id on its host. Only `readRuntimeHistoryPage` expects the id in this window. */
  threadId: string
  /**
   * The position in the history before which the page ends. Omitted for the newest page, which is read
   * together with the thread itself.
   */
  beforePosition?: number
  limit: number
  targetTimelineEntryCount?: number
  signal?: AbortSignal
}

export type RuntimeItemsPage = Pick<HistoryItemsPage, 'items' | 'nextCursor'>

/**
 * Reads a page of older items, of limited size. Returns undefined for the newest page, or if the thread was
 * reloaded during the read. The caller then has to request a page without limits.
 */
export async function readViewedThreadHistoryPage(
  client: RemoteHostClient,
  viewed: ViewedThread,
  request: HistoryPageRequest,
): Promise<RuntimeItemsPage | undefined> {
  const { threadId, beforePosition, limit, targetTimelineEntryCount, signal } = request
  if (beforePosition === undefined) return undefined
  const { negotiation, page } = await client.boundedThreadHistoryItems({
    ...(viewed.compactDetails && { compactDetails: true }),
    threadId,
    beforePosition,
    after: viewed.proof,
    limit,
    ...(targetTimelineEntryCount !== undefined && { targetTimelineEntryCount }),
    noticesCapable: true,
    ...NEGOTIATED_READ_LIMITS,
    ...(signal && { signal }),
  })
  signal?.throwIfAborted()
  if (negotiation !== 'bounded' || viewedThread(viewed.viewThreadId) !== viewed) return undefined
  const { authority } = viewed.session
  if (authority) {
    recordThreadRuntimeNotice(viewed.viewThreadId, authority, page.runtimeNotice)
  }
  return { items: page.items, nextCursor: page.nextCursor }
}

/**
 * Reads a page of older items, of limited size, for callers that only have the connection key of the thread's
 * host. The key is undefined for threads of the window's own back end.
 */
export async function readBoundedHistoryItemsPage(
  client: RemoteHostClient,
  connectionKey: string | undefined,
  request: HistoryPageRequest,
): Promise<RuntimeItemsPage | undefined> {
  const viewed = viewedThreadOnHost(connectionKey, request.threadId)
  return viewed && readViewedThreadHistoryPage(client, viewed, request)
}
