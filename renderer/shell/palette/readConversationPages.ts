import type { ConversationSearchPage } from '../../contracts/records/threads/conversationSearch.ts'
import type { ConversationSearchSource } from '../find/useSearchMatchTargetStore.ts'

export type SearchedHost = {
  source: ConversationSearchSource
  label: string
  search: (
    request: { query: string; cursor?: string },
    signal: AbortSignal,
  ) => Promise<ConversationSearchPage>
}

export type HostPage = Omit<SearchedHost, 'search'> & { page: ConversationSearchPage }

/**
 * Loads the next results of a message search from all hosts at once, and adds them to the `previous` ones. If
 * a host fails, its previous results are kept.
 */
export async function readConversationPages(
  hosts: readonly SearchedHost[],
  query: string,
  previous: readonly HostPage[],
  signal: AbortSignal,
): Promise<{ pages: HostPage[]; failed: boolean }> {
  let failed = hosts.length === 0
  const pages = await Promise.all(
    hosts.map(async ({ source, label, search }) => {
      const held = previous.find((each) => JSON.stringify(each.source) === JSON.stringify(source))
      const cursor = held?.page.nextCursor
      if (held && !cursor) return [held]
      try {
        const page = await search({ query, ...(cursor && { cursor }) }, signal)
        return [
          { source, label, page: { ...page, entries: [...(held?.page.entries ?? []), ...page.entries] } },
        ]
      } catch {
        failed = true
        return held ? [held] : []
      }
    }),
  )
  return { pages: pages.flat(), failed }
}
