/*
 * How much a read may bring. A client names its limits with every bounded read; a host stays under them and
 * under its own, and gives a cursor for the rest.
 */

/** Bytes over the wire, and in memory once parsed. */
export const NEGOTIATED_READ_LIMITS = { maxBytes: 8 * 1024 * 1024, maxDecodeBytes: 32 * 1024 * 1024 }

/** For reads that can't go on in another page. */
export const WHOLE_READ_MAX_DECODE_BYTES = 256 * 1024 * 1024

/** Enough to learn whether a thread exists and how it stands. */
export const HISTORY_PROBE_LIMITS = { maxBytes: 1024 * 1024, maxDecodeBytes: 4 * 1024 * 1024 }

export type PageLimit = { readonly standard: number; readonly max: number }

/** Threads or projects of one page of a list. */
export const LIST_PAGE_LIMIT: PageLimit = { standard: 100, max: 500 }
/** Items or completed turns of one page of a thread's history. */
export const HISTORY_PAGE_LIMIT: PageLimit = { standard: 200, max: 500 }
export const TIMELINE_ENTRY_LIMIT: PageLimit = { standard: 30, max: 100 }

/** Ids of one kind in a question which rows still exist. */
export const MEMBERSHIP_MAX_IDS = 200

/** A whole number within the limit, whatever was asked for. */
export function pageLimit(asked: number | undefined, { standard, max }: PageLimit): number {
  if (asked === undefined || Number.isNaN(asked)) return standard
  return Math.min(Math.max(Math.floor(asked), 1), max)
}
