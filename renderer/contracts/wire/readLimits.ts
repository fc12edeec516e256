/*
 * Limits for the size of a host's answers. A client sends its limits when it reads a long list or history.
 * The host respects these and its own limits, and returns a cursor with which the client can read the rest.
 */

/** Limits for the size of a response, and for its size in memory after parsing. */
export const NEGOTIATED_READ_LIMITS = { maxBytes: 8 * 1024 * 1024, maxDecodeBytes: 32 * 1024 * 1024 }

/** Limits the size in memory of an answer that can't be split into pages. */
export const WHOLE_READ_MAX_DECODE_BYTES = 256 * 1024 * 1024

/** Limits for an answer that only has to show whether a thread exists and what its state is. */
export const HISTORY_PROBE_LIMITS = { maxBytes: 1024 * 1024, maxDecodeBytes: 4 * 1024 * 1024 }

export type PageLimit = { readonly standard: number; readonly max: number }

/** Number of threads or projects in one page of a list. */
export const LIST_PAGE_LIMIT: PageLimit = { standard: 100, max: 500 }
/** Number of items or completed turns in one page of a thread's history. */
export const HISTORY_PAGE_LIMIT: PageLimit = { standard: 200, max: 500 }
export const TIMELINE_ENTRY_LIMIT: PageLimit = { standard: 30, max: 100 }

/** Maximum number of ids of each kind when a client asks which projects and threads still exist. */
export const MEMBERSHIP_MAX_IDS = 200

/** Returns an integer within the limit, whatever the client asked for. */
export function pageLimit(asked: number | undefined, { standard, max }: PageLimit): number {
  if (asked === undefined || Number.isNaN(asked)) return standard
  return Math.min(Math.max(Math.floor(asked), 1), max)
}
