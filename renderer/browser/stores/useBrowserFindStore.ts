import { create } from 'zustand'
import type { BrowserFindResult } from '../../contracts/records/hosts/browser.ts'

interface BrowserFind {
  /** The tab that is searched, or null while the search bar is closed. */
  tabId: string | null
  query: string
  matchCase: boolean
  matches: number
  /** Starts at 0. It is -1 if there is no current match. */
  currentIndex: number
  /** Incremented each time the user opens the search, so that an open bar takes the focus again. */
  openToken: number
  open: (tabId: string) => void
  close: () => void
  setQuery: (query: string) => void
  toggleMatchCase: () => void
  applyResult: (result: BrowserFindResult) => void
}

const nothingFound = { matches: 0, currentIndex: -1 }

export const useBrowserFindStore = create<BrowserFind>()((set) => ({
  tabId: null,
  query: '',
  matchCase: false,
  ...nothingFound,
  openToken: 0,
  open: (tabId) =>
    set((state) => ({
      tabId,
      openToken: state.openToken + 1,
      ...(state.tabId !== tabId && { query: '', ...nothingFound }),
    })),
  close: () => set((state) => (state.tabId === null ? state : { tabId: null, query: '', ...nothingFound })),
  setQuery: (query) => set((state) => (state.query === query ? state : { query, ...nothingFound })),
  toggleMatchCase: () => set(({ matchCase }) => ({ matchCase: !matchCase, ...nothingFound })),
  applyResult: ({ tabId, activeMatchOrdinal, matches }) =>
    set((state) => (state.tabId === tabId ? { matches, currentIndex: activeMatchOrdinal - 1 } : state)),
}))
