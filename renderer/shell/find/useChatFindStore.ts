import { create } from 'zustand'

/** A match, by its row and its place among that row's. */
type FoundText = { itemId: string; occurrence: number }

type ChatFind = {
  query: string
  caseSensitive: boolean
  activeThreadId: string | null
  /** Rises with each opening, which puts the caret back into the bar. */
  openToken: number
  /** Where the user stands. Its row opens what it had folded. */
  found: FoundText | null
  setQuery: (query: string) => void
  toggleCaseSensitive: () => void
  goTo: (found: FoundText | null) => void
  open: (threadId: string) => void
  /** Marks what a search of all conversations has found in one, and leaves the caret where it is. */
  showFound: (threadId: string, itemId: string, query: string) => void
  close: () => void
}

/** Find in one conversation at a time. The query stays for the next. */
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
