export type CompactionState = {
  /** How many walks through older history run now: nothing may leave meanwhile. */
  paging: number
  /** A live item so far back that everything after it stays, whatever it takes. */
  pinnedLiveItemId: string | null
  lastPassAtMs: number
  /** Items left after the last pass. */
  measuredCount: number
  /** Items that the user paged back to, with their sizes. */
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

/** The answer lets items leave memory again. */
export function suspendCompaction(threadId: string): () => void {
  const state = compactionStateOf(threadId)
  state.paging++
  return () => state.paging--
}
