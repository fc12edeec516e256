/* Values that ask a host for a thread's history in a certain form. */

export const HISTORY_CACHE_VERSION = 'v1'

/** Items come as short summaries, and the long bodies only when someone opens them. */
export const COMPACT_HISTORY = { projection: 'compact-v1', deferBodies: 'v1' } as const
