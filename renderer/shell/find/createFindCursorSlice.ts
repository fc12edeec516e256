/** The search text, and the current match. */
export type FindCursor = {
  query: string
  caseSensitive: boolean
  matchCount: number
  /** -1 if there is no current match. */
  currentIndex: number
  /** Incremented each time the find bar is opened, to focus its input again. */
  openToken: number
  setQuery: (query: string) => void
  toggleCaseSensitive: () => void
  next: () => void
  prev: () => void
  setMatchCount: (count: number) => void
}

export function createFindCursorSlice(
  set: (patch: Partial<FindCursor>) => void,
  get: () => FindCursor,
): FindCursor {
  function step(by: number): void {
    const { currentIndex, matchCount } = get()
    if (matchCount > 0) set({ currentIndex: (currentIndex + by + matchCount) % matchCount })
  }
  return {
    query: '',
    caseSensitive: false,
    matchCount: 0,
    currentIndex: -1,
    openToken: 0,
    setQuery: (query) => set({ query, currentIndex: 0 }),
    toggleCaseSensitive: () => set({ caseSensitive: !get().caseSensitive, currentIndex: 0 }),
    next: () => step(1),
    prev: () => step(-1),
    setMatchCount(matchCount) {
      const currentIndex = Math.min(Math.max(0, get().currentIndex), matchCount - 1)
      if (matchCount !== get().matchCount || currentIndex !== get().currentIndex)
        set({ matchCount, currentIndex })
    },
  }
}
