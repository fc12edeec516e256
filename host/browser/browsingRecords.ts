/*
 * Keeps bookmarks as one stored list that is rewritten with each change, and the history as table
 * rows, one per address. `visited` creates or counts up a row, and `titled` can only fill in a row
 * that exists, so it has to come second. `recent` and `suggest` read these rows.
 */
import type { BrowserBookmark, BrowserHistoryEntry } from '../../renderer/contracts/records/hosts/browser.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

export type BrowsingRecords = ReturnType<typeof createBrowsingRecords>

const BOOKMARKS = 'browser-bookmarks'
const BAR = 'browser-bookmark-bar'
const MOST_ADDRESS_LETTERS = 4000
const MOST_VISITED = 10_000
/**
 * Trimming at intervals spares most visits the sorting. In between, the table may exceed its limit
 * by up to 499 rows.
 */
const VISITS_BETWEEN_TRIMS = 500

/** Stores the bookmarks and the history of visited addresses. */
export function createBrowsingRecords(store: Store) {
  const bookmarks = () => readHostValue<BrowserBookmark[]>(store, BOOKMARKS) ?? []
  let visits = 0
  // `LIMIT -1` means no limit in SQLite, so this skips the 10,000 latest addresses and deletes the
  // rest.
  const forgetOldest = () =>
    store
      .prepare(
        `DELETE FROM browser_history
         WHERE url IN (SELECT url FROM browser_history ORDER BY visited_at DESC LIMIT -1 OFFSET ?)`,
      )
      .run(MOST_VISITED)
  const withoutUrl = (url: string) => bookmarks().filter((bookmark) => bookmark.url !== url)
  return {
    bookmarks,
    addBookmark(bookmark: Omit<BrowserBookmark, 'createdAt'>) {
      // Dropping an entry with the same address first keeps addresses unique. Adding a bookmark
      // again therefore moves it to the end and renews its time.
      writeHostValue(store, BOOKMARKS, [...withoutUrl(bookmark.url), { ...bookmark, createdAt: Date.now() }])
    },
    removeBookmark: (url: string) => writeHostValue(store, BOOKMARKS, withoutUrl(url)),
    isBarVisible: () => readHostValue<boolean>(store, BAR) ?? false,
    setBarVisible: (isVisible: boolean) => writeHostValue(store, BAR, isVisible),

    visited(url: string) {
      // Don't store very long addresses: scripts can create some of any length.
      if (!/^https?:/.test(url) || url.length > MOST_ADDRESS_LETTERS) return
      // A new address starts with one visit and no title. A known one keeps its title, and only
      // its count and time change.
      store.quickTransaction(() =>
        store
          .prepare(
            `INSERT INTO browser_history (url, title, visits, visited_at) VALUES (?, '', 1, ?)
             ON CONFLICT (url) DO UPDATE SET visits = visits + 1, visited_at = excluded.visited_at`,
          )
          .run(url, Date.now()),
      )
      // Checked before counting, so the first visit after a start trims too, then the 501st.
      // Otherwise short sessions might never trim.
      if (visits % VISITS_BETWEEN_TRIMS === 0) forgetOldest()
      visits += 1
    },
    // Changes nothing if the address has no row, for example because `visited` skipped it as too
    // long.
    titled: (url: string, title: string) =>
      void store.quickTransaction(() =>
        store.prepare('UPDATE browser_history SET title = ? WHERE url = ?').run(title, url),
      ),
    recent: (limit: number) =>
      store
        .prepare('SELECT url, title FROM browser_history ORDER BY visited_at DESC LIMIT ?')
        .all<BrowserHistoryEntry>(limit),
    /**
     * Suggests visited addresses: first those whose host begins with the text, then the most visited ones.
     */
    suggest(query: string): BrowserHistoryEntry[] {
      const text = query.trim().toLowerCase()
      // Every address contains the empty text, so without this the most visited ones would be
      // suggested.
      if (!text) return []
      return store
        .prepare(
          `SELECT url, title FROM browser_history
           WHERE instr(lower(url), ?1) OR instr(lower(title), ?1)
           ORDER BY instr(replace(lower(url), '://www.', '://'), '://' || ?1) = instr(url, '://') DESC,
             visits DESC, visited_at DESC
           LIMIT 10`,
        )
        .all<BrowserHistoryEntry>(text)
    },
    clearHistory: () => void store.prepare('DELETE FROM browser_history').run(),
  }
}
