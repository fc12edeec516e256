/* Limits on the time, memory and requests that threads may use. Run the benchmarks after changing them. */

const KiB = 1024
const MiB = 1024 * KiB

/** The queue of events that wait to be applied. A thread that exceeds its share is reloaded from its host. */
export const QUEUE_LIMITS = { maxThreadBytes: 8 * MiB, maxEvents: 50_000, maxBytes: 64 * MiB }

/**
 * Time limit for applying events before the window can render again. The rest of the frame is for rendering.
 */
export const FLUSH_BUDGET_MS = 4
/** How often the events of hidden threads are applied. */
export const HIDDEN_FLUSH_INTERVAL_MS = 250

/** Delays between attempts to recover a thread's history. After the last one, the user has to retry. */
export const RECOVERY_RETRY_DELAYS_MS = [1_000, 3_000, 10_000, 30_000]
export const RECOVERIES_AT_ONCE = 3
/** How often to try to read a history whose thread keeps changing during the read. */
export const MAX_RELOAD_ATTEMPTS = 3

/** The newest page of a history: enough entries to fill a tall window, whatever items they consist of. */
export const FIRST_PAGE = { limit: 200, targetTimelineEntryCount: 60 }
export const OLDER_PAGE = { limit: 200, targetTimelineEntryCount: 60 }
/** Number of pages that a search through the history reads before it yields to other work. */
export const MAX_PAGES_PER_WALK = 8
export const MAX_HYDRATED_TURNS = 500
export const OLDER_TURNS_PAGE = 200

/** Old items are removed from memory at most once per interval, unless many new ones arrived. */
export const COMPACTION = { minIntervalMs: 5_000, newItems: 200, delayMs: 250 }
/** Memory budget for the newest items of a thread. */
export const TAIL_BUDGET_BYTES = 8 * MiB
/** Memory budget for older items that the user loaded by scrolling back. */
export const PAGED_ITEMS_BUDGET_BYTES = 8 * MiB

/** Limits for the histories that stay in memory although no view uses them. */
export const RUNTIME_MEMORY = { maxThreads: 10, maxBytes: 64 * MiB }

/** Histories cached for the next start. Sizes are in characters of JSON. */
export const RECENT_HISTORY = {
  maxRecordBytes: MiB,
  maxItems: 500,
  maxRecords: 24,
  maxTotalBytes: 8 * MiB,
  openTimeoutMs: 5_000,
}
