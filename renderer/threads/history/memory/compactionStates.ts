export type CompactionState = {
  /**
   * How many searches through older history and selections of text are in progress. Nothing is removed from
   * memory meanwhile.
   */
  paging: number
  /**
   * An item that may still change. It and everything after it stay in memory, even if that exceeds the
   * budget.
   */
  pinnedLiveItemId: string | null
  lastPassAtMs: number
  /** Number of items that the last compaction left in memory. */
  measuredCount: number
  /** Sizes of the items that the user loaded by scrolling back, keyed by id. */
  pagedProtectedSizes: Map<string, number>
}

const states = new Map<string, CompactionState>()

export function compactionStateOf(threadId: string): CompactionState {
  let state = states.get(threadId)
  if (!state) {
    state = {
      paging: 0,
      pinnedLiveItemId: null,
      lastPassAtMs: -Infinity,
      measuredCount: 0,
      pagedProtectedSizes: new Map(),
    }
    states.set(threadId, state)
  }
  return state
}

export function forgetCompactionState(threadId: string): void {
  states.delete(threadId)
}

/** Keeps all items of the thread in memory until the returned function is called. */
export function suspendCompaction(threadId: string): () => void {
  const state = compactionStateOf(threadId)
  state.paging++
  return () => state.paging--
}
