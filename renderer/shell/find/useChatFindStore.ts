import { create } from 'zustand'

/** A match, by its row and its index in that row. */
type FoundText = { itemId: string; occurrence: number }

type ChatFind = {
  query: string
  caseSensitive: boolean
  activeThreadId: string | null
  /** Incremented each time the find bar is opened, to focus its input again. */
  openToken: number
  /** The current match. Its row expands if the match is in a collapsed part. */
  found: FoundText | null
  setQuery: (query: string) => void
  toggleCaseSensitive: () => void
  goTo: (found: FoundText | null) => void
  open: (threadId: string) => void
  /**
   * Highlights a match that the user has opened from the search of all conversations. Doesn't focus the find
   * bar.
   */
  showFound: (threadId: string, itemId: string, query: string) => void
  close: () => void
}

/**
 * The search within a conversation. Only one conversation is searched at a time. The search text is kept for
 * the next search.
 */
export const useChatFindStore = create<ChatFind>()((set, get) => ({
  query: '',
  caseSensitive: false,
  activeThreadId: null,
  openToken: 0,
  found: null,
  setQuery: (query) => set({ query, found: null }),
  toggleCaseSensitive: () => set({ caseSensitive: !get().caseSensitive, found: null }),
  goTo(found) {
    const { found: before } = get()
    if (before?.itemId !== found?.itemId || before?.occurrence !== found?.occurrence) set({ found })
  },
  open: (activeThreadId) => set({ activeThreadId, openToken: get().openToken + 1 }),
  showFound: (activeThreadId, itemId, query) =>
    set({ activeThreadId, query, caseSensitive: false, openToken: 0, found: { itemId, occurrence: 0 } }),
  close: () => get().activeThreadId !== null && set({ activeThreadId: null, found: null }),
}))
