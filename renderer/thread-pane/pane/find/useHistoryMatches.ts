import type { HistoryMatches } from '../../../contracts/records/threads/historyPages.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { olderHistoryCursor } from '../../../threads/history/paging.ts'

const AFTER_TYPING_MS = 200

/**
 * Matches that the host finds in the whole conversation. Empty while it is searching, and if
 * everything is already loaded.
 */
export function useHistoryMatches(
  threadId: string,
  query: string,
  caseSensitive: boolean,
): { matches: HistoryMatches['matches']; isSearching: boolean; hasFailed: boolean } {
  const isWanted = query !== '' && olderHistoryCursor(threadId) != null
  const { value, isLoading } = useLoaded(
    isWanted && [threadId, caseSensitive, query],
    async (signal) => {
      const thread = getThread(threadId)
      const adapter = thread && hostAdapterFor(thread)
      return adapter?.withClient((client) =>
        client.threadHistoryMatches(adapter.hostId, query, caseSensitive, { signal }),
      )
    },
    { delayMs: AFTER_TYPING_MS },
  )
  return {
    matches: value?.matches ?? NONE,
    isSearching: isLoading,
    // Report it if the host can't search, because the matches then only come from the loaded part of the
    // conversation.
    hasFailed: isWanted && !isLoading && value === undefined,
  }
}

const NONE: HistoryMatches['matches'] = []
