import { create } from 'zustand'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { readStoredJson, writeStoredJson } from '../../../contracts/settings/storedValues.ts'
import { serviceUrls } from '../../../shell/serviceUrls.ts'
import { type NewsFeed, parseNewsFeed } from './newsFeed.ts'

const CACHE_KEY = 'quorvane-news-feed-cache'
const HOUR_MS = 3_600_000
const FRESH_MS = 6 * HOUR_MS
const RETRY_MS = HOUR_MS

interface NewsFeedStore {
  feed: NewsFeed | undefined
  fetchedAt: number
  /** The time of the last failure, or 0 if there was none in this window. */
  failedAt: number
  /** Loads the feed if it is outdated. Never rejects; after a failure, the known feed stays. */
  refresh: (options?: { force?: boolean }) => Promise<void>
}

export const useNewsFeedStore = create<NewsFeedStore>()((set, get) => {
  let fetching: Promise<void> | undefined
  async function fetchFeed(address: string) {
    try {
      const response = await fetch(address, { credentials: 'omit' })
      if (!response.ok) throw new Error(`The news feed answered ${response.status}.`)
      const document: unknown = await response.json()
      const feed = parseNewsFeed(document)
      if (!feed) throw new Error('The news feed has a form that this build does not know.')
      const fetchedAt = Date.now()
      writeStoredJson(CACHE_KEY, { fetchedAt, feed: document })
      set({ feed, fetchedAt })
    } catch {
      // News isn't urgent, so don't report the failure.
      set({ failedAt: Date.now() })
    } finally {
      fetching = undefined
    }
  }
  return {
    ...readCache(),
    failedAt: 0,
    async refresh({ force = false } = {}) {
      const { newsFeed } = serviceUrls()
      const { fetchedAt, failedAt } = get()
      const isDue = Date.now() - fetchedAt >= FRESH_MS && Date.now() - failedAt >= RETRY_MS
      if (fetching) return fetching
      if (newsFeed && (force || isDue)) await (fetching = fetchFeed(newsFeed))
    },
  }
})

function readCache(): Pick<NewsFeedStore, 'feed' | 'fetchedAt'> {
  const stored = readStoredJson(CACHE_KEY)
  if (!isRecord(stored)) return { feed: undefined, fetchedAt: 0 }
  const { feed, fetchedAt } = stored
  // The stored time is in the future if the clock was set back. Use the current time then, or the old news
  // would stay until that date.
  return {
    feed: parseNewsFeed(feed),
    fetchedAt: typeof fetchedAt === 'number' ? Math.min(fetchedAt, Date.now()) : 0,
  }
}
