/*
 * How much the runtime of threads may take: time, memory and requests. Change them here and run the benchmarks.
 */

const KiB = 1024
const MiB = 1024 * KiB

/** Events that wait to be applied. A thread over its share is read anew from its host. */
export const QUEUE_LIMITS = { maxThreadBytes: 8 * MiB, maxEvents: 50_000, maxBytes: 64 * MiB }

/** Time for one run of applying events: the rest of a frame belongs to drawing. */
export const FLUSH_BUDGET_MS = 4
/** Threads that nobody sees may lag behind a little. */
export const HIDDEN_FLUSH_INTERVAL_MS = 250

/** Pauses between failed attempts to bring a thread back in step. Then the user has to ask for it. */
export const RECOVERY_RETRY_DELAYS_MS = [1_000, 3_000, 10_000, 30_000]
export const RECOVERIES_AT_ONCE = 3
/** Reads of a history whose thread goes on writing. */
export const MAX_RELOAD_ATTEMPTS = 3

/** The newest page of a history: enough rows for a tall window, whatever they are made of. */
export const FIRST_PAGE = { limit: 200, targetTimelineEntryCount: 60 }
export const OLDER_PAGE = { limit: 200, targetTimelineEntryCount: 60 }
/** Pages that one step of a walk reads before it lets others act. */
export const MAX_PAGES_PER_WALK = 8
export const MAX_HYDRATED_TURNS = 500
export const OLDER_TURNS_PAGE = 200

/** Old items leave memory at most this often, unless many new ones came. */
export const COMPACTION = { minIntervalMs: 5_000, newItems: 200, delayMs: 250 }
/** What stays loaded of a long thread, counted from its end. */
export const TAIL_BUDGET_BYTES = 8 * MiB
/** Items that the user paged back to. */
export const PAGED_ITEMS_BUDGET_BYTES = 8 * MiB

/** Runtimes kept in memory. Panes may hold more while they are open. */
export const RUNTIME_MEMORY = { maxThreads: 10, maxBytes: 64 * MiB }

/** Histories kept for the next start, in characters of JSON. */
export const RECENT_HISTORY = {
  maxRecordBytes: MiB,
  maxItems: 500,
  maxRecords: 24,
  maxTotalBytes: 8 * MiB,
  openTimeoutMs: 5_000,
}
