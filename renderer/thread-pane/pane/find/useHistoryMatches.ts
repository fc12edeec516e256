import { useEffect, useState } from 'react'
import type { HistoryMatches } from '../../../contracts/records/threads/historyPages.ts'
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
  const [answer, setAnswer] = useState<HistoryMatches & { search: string }>()
  const search = `${threadId} ${caseSensitive} ${query}`
  const needsHost = query !== '' && olderHistoryCursor(threadId) != null
  useEffect(() => {
    if (!needsHost) return undefined
    const abort = new AbortController()
    const { signal } = abort
    const timer = setTimeout(() => {
      const thread = getThread(threadId)
      const adapter = thread && hostAdapterFor(thread)
      const found = adapter?.withClient((client) =>
        client.threadHistoryMatches(adapter.hostId, query, caseSensitive, { signal }),
      )
      // Without the host, what is loaded can still be searched.
      void Promise.resolve(found)
        .catch(() => undefined)
        .then((page) => !signal.aborted && setAnswer({ matches: [], ...page, search }))
    }, AFTER_TYPING_MS)
    return () => {
      clearTimeout(timer)
      abort.abort()
    }
  }, [threadId, query, caseSensitive, search, needsHost])
  const isKnown = answer?.search === search
  return { matches: isKnown ? answer.matches : NONE, isSearching: needsHost && !isKnown }
}

const NONE: HistoryMatches['matches'] = []
