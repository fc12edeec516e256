import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createAutomationsFeed, type InboxQuery } from './createAutomationsFeed.ts'
import { callScheduleProcedure, type ScheduleHostKey } from './scheduleHost.ts'

const SEARCH_DELAY_MS = 250

/**
 * Returns a host's schedules and runs. The host must not change during the component's lifetime. The search
 * is sent after a pause in typing.
 */
export function useAutomationsSnapshot(
  hostKey: ScheduleHostKey,
  filter: InboxQuery['filter'],
  typedSearch: string,
) {
  const [feed] = useState(() =>
    createAutomationsFeed({
      snapshot: (query) => callScheduleProcedure(hostKey, 'getAutomationsSnapshot', query),
      inboxPage: (query) => callScheduleProcedure(hostKey, 'getScheduleRunInbox', query),
    }),
  )
  const [search, setSearch] = useState(typedSearch.trim())
  useEffect(() => {
    const timer = setTimeout(() => setSearch(typedSearch.trim()), SEARCH_DELAY_MS)
    return () => clearTimeout(timer)
  }, [typedSearch])
  useEffect(() => feed.poll(), [feed])
  useEffect(() => feed.show({ filter, ...(search && { search }) }), [feed, filter, search])
  return { feed, ...useStore(feed.store) }
}
