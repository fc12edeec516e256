/* Query values with which a client selects the form of a thread's history. */

export const HISTORY_CACHE_VERSION = 'v1'

/** Items are returned as short summaries. Their long bodies are loaded when the user opens them. */
export const COMPACT_HISTORY = { projection: 'compact-v1', deferBodies: 'v1' } as const
