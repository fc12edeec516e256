import { MAX_THREAD_ITEM_INTERESTS } from '../../connections/threadInterestWire.ts'

export const MANAGED_ITEM_INTERESTS_MAX = MAX_THREAD_ITEM_INTERESTS

/**
 * Selects the watched threads to report to a host, and remembers the ones over the limit, whose events are
 * missed.
 */
export class ItemInterestTracker {
  #leftOut: ReadonlySet<string> = new Set()

  /**
   * Returns the newest threads up to the limit. `restoredThreadIds` are those among them that were over the
   * limit before, so that their events were missed. `watched` must be sorted from newest to oldest.
   */
  select(watched: readonly string[]): {
    threadIds: string[]
    droppedCount: number
    restoredThreadIds: string[]
  } {
    const threadIds = watched.slice(0, MANAGED_ITEM_INTERESTS_MAX)
    const restoredThreadIds = threadIds.filter((id) => this.#leftOut.has(id))
    this.#leftOut = new Set(watched.slice(MANAGED_ITEM_INTERESTS_MAX))
    return { threadIds, droppedCount: this.#leftOut.size, restoredThreadIds }
  }

  reset(): void {
    this.#leftOut = new Set()
  }
}
