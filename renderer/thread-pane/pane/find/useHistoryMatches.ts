import type { HistoryMatches } from '../../../contracts/records/threads/historyPages.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { olderHistoryCursor } from '../../../threads/history/paging.ts'

const AFTER_TYPING_MS = 200

/** What the host finds in the whole conversation. Nothing while it looks, or when all of it is loaded. */
export function useHistoryMatches(
  threadId: string,
  query: string,
  caseSensitive: boolean,
): { matches: HistoryMatches['matches']; isSearching: boolean } {
  const { value, isLoading } = useLoaded(
    query !== '' && olderHistoryCursor(threadId) != null && [threadId, caseSensitive, query],
    async (signal) => {
      const thread = getThread(threadId)
      const adapter = thread && hostAdapterFor(thread)
      return adapter?.withClient((client) =>
        client.threadHistoryMatches(adapter.hostId, query, caseSensitive, { signal }),
      )
    },
    { delayMs: AFTER_TYPING_MS },
  )
  // Without the host, what is loaded can still be searched.
  return { matches: value?.matches ?? NONE, isSearching: isLoading }
}

const NONE: HistoryMatches['matches'] = []
