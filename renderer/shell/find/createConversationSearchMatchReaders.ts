/*
 * Builds two readers that share one host adapter, looked up when they are created. Both discard a
 * result if that adapter is no longer current: the item reader throws, whereas the window reader
 * returns undefined.
 */
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { readRuntimeHistoryPage } from '../../runtime/history/readRuntimeHistoryPage.ts'
import { getThread } from '../../state/selectors/records.ts'
import type { ConversationSearchMatchReaders } from '../../threads/ports.ts'

const WINDOW_ITEMS = 17

/**
 * Returns functions that load a search result and the items around it from the host that now owns the thread.
 */
export function createConversationSearchMatchReaders(
  threadId: string,
  itemId: string,
): ConversationSearchMatchReaders {
  const thread = getThread(threadId)
  const adapter = thread && hostAdapterFor(thread)
  return {
    async readLocatedItem(signal) {
      if (!adapter) throw new Error('Conversation match host is unavailable.')
      const located = await adapter.withClient((client) =>
        client.threadHistoryLocatedItem(adapter.hostId, itemId, { signal }),
      )
      // Checked after the request, because the thread's host may change while the answer is
      // awaited.
      if (!adapter.isCurrent()) throw new Error('Conversation match host changed.')
      return located
    },
    async readWindow(beforePosition, signal) {
      // Saves a request that is already pointless. The check after loading covers a change in the
      // meantime.
      if (!adapter?.isCurrent()) return undefined
      const page = await readRuntimeHistoryPage({ threadId, beforePosition, limit: WINDOW_ITEMS, signal })
      return adapter.isCurrent() ? page?.items : undefined
    },
  }
}
