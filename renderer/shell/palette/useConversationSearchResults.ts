/*
 * Searches messages on several hosts while the user types, and gives the palette the merged hits
 * with their loading state. The query, the searchable hosts and the retry count form one key, and
 * each change of the key or of the page request starts a run after a short pause. A run stores its
 * answer together with its key, so an answer for an older query is never shown. While a host is
 * still indexing, the run repeats with growing pauses.
 */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { stripDesktopLabelPrefix } from '../../projects/machines/machineLabels.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { getManagedLoopbackHost, subscribeManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import type { ConversationSearchHit } from './paletteResults.ts'
import { type HostPage, readConversationPages, type SearchedHost } from './readConversationPages.ts'

/**
 * Counted after trimming. A shorter query gives a null key, so no request is sent.
 */
export const MIN_MESSAGE_QUERY_LENGTH = 2
const TYPING_PAUSE_MS = 150
const LONGEST_INDEXING_PAUSE_MS = 5000

type Found = { key: string; pageRequest: number; pages: HostPage[]; failed: boolean }

/** Searches the messages on this machine and on every paired host that is online. */
export function useConversationSearchResults(rawQuery: string, enabled: boolean) {
  const [attempt, setAttempt] = useState(0)
  const [pageRequest, setPageRequest] = useState(0)
  const [found, setFound] = useState<Found>()
  const excludedProjectIds = useRemoteServersStore((state) => state.excludedProjectIds)
  // The snapshot must be text, because a new array on each call would look like a change every
  // time. JSON leaves out the `search` functions, so only a change in the sources, labels or order
  // of the hosts starts a new search.
  const hostsKey = useSyncExternalStore(subscribeToHosts, () => JSON.stringify(listSearchedHosts()))
  // Select the names as one text. An array would be a new object each time, and cause a render on every
  // change of the store.
  const offline = useRemoteServersStore(({ servers, runtime }) =>
    servers
      .filter((server) => runtime[remoteServerConnectionKey(server)]?.status !== 'online')
      .map(({ label }) => stripDesktopLabelPrefix(label))
      .join(', '),
  )
  const query = rawQuery.trim()
  // `attempt` is part of the key only so that a retry makes a new key for the same query and
  // hosts.
  const key =
    enabled && query.length >= MIN_MESSAGE_QUERY_LENGTH ? JSON.stringify([query, hostsKey, attempt]) : null
  // Results under another key count as none, so old hits disappear as soon as the query changes.
  const current = found?.key === key ? found : undefined

  // As an effect event, this sees the latest results without being a dependency of the effect.
  // Otherwise, each stored answer would start another run.
  const read = useEffectEvent((isFromStart: boolean, signal: AbortSignal) => {
    // True only while a request for more is unanswered. With stored results of request 0 and a
    // current request of 1, the next pages are added. With equal numbers, the search starts over.
    const isForMore = !isFromStart && current && current.pageRequest < pageRequest
    return readConversationPages(listSearchedHosts(), query, isForMore ? current.pages : [], signal)
  })
  useEffect(() => {
    if (!key) return
    const run = new AbortController()
    let timer: ReturnType<typeof setTimeout>
    const readAfter = (pause: number, isFromStart: boolean) => {
      timer = setTimeout(async () => {
        const result = await read(isFromStart, run.signal)
        // `readConversationPages` catches the errors of the hosts, so a cancelled run still
        // resolves. Without this check, it would store its answer and could start another timer
        // after the cleanup.
        if (run.signal.aborted) return
        setFound({ key, pageRequest, ...result })
        // The pause doubles from 150 to 300, 600 and so on, up to 5000 ms. Each repeat reads from
        // the start, because the index may have gained better or earlier matches.
        if (isIndexing(result.pages)) readAfter(Math.min(pause * 2, LONGEST_INDEXING_PAUSE_MS), true)
      }, pause)
    }
    readAfter(TYPING_PAUSE_MS, false)
    return () => {
      clearTimeout(timer)
      run.abort()
    }
  }, [key, pageRequest])

  const pages = current?.pages ?? []
  return {
    entries: pages.flatMap(({ source, label: sourceLabel, page }): ConversationSearchHit[] => {
      // Excluded projects are filtered here and not in the request, so a change of the exclusions
      // shows at once without a new search.
      const excluded = source.kind === 'remote' ? excludedProjectIds[source.connectionKey] : undefined
      return page.entries
        .filter(({ projectId }) => !excluded?.includes(projectId))
        .map((entry) => ({
          ...entry,
          source,
          sourceLabel,
          key: JSON.stringify([source, entry.threadId, entry.itemId]),
        }))
    }),
    loading: key !== null && current?.pageRequest !== pageRequest,
    indexing: isIndexing(pages),
    failed: current?.failed ?? false,
    /** The offline machines, whose messages weren't searched. */
    offline,
    hasMore: pages.some(({ page }) => page.nextCursor),
    // The number isn't reset for a new query. That is harmless to the paging, because a new key
    // has no stored results and so starts from the first page.
    loadMore: () => setPageRequest(pageRequest + 1),
    retry: () => setAttempt(attempt + 1),
  }
}

const isIndexing = (pages: readonly HostPage[]) => pages.some(({ page }) => page.indexing)

function subscribeToHosts(listener: () => void): () => void {
  const ends = [subscribeManagedLoopbackHost(listener), useRemoteServersStore.subscribe(listener)]
  return () => ends.forEach((end) => end())
}

/**
 * Runs both for the key and for each read, so a read uses the hosts that are online at that
 * moment.
 */
function listSearchedHosts(): SearchedHost[] {
  const { servers, runtime } = useRemoteServersStore.getState()
  const paired = servers.flatMap((server): SearchedHost[] => {
    const connectionKey = remoteServerConnectionKey(server)
    if (runtime[connectionKey]?.status !== 'online') return []
    return [
      {
        source: { kind: 'remote', connectionKey, generation: connectionGeneration(connectionKey) },
        label: server.label,
        search: (request, signal) =>
          withClient(connectionKey, (client) => client.searchConversations(request, { signal })),
      },
    ]
  })
  // The host on this machine comes first and has an empty label. Without it, only the paired hosts
  // are searched.
  const managed = getManagedLoopbackHost()
  if (!managed) return paired
  const search: SearchedHost['search'] = (request, signal) =>
    managed.client.searchConversations(request, { signal })
  return [{ source: { kind: 'managed', activationSeq: managed.seq }, label: '', search }, ...paired]
}
