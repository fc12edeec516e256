/* Sizes and times on which hosts and clients count alike. What a read may bring stands in `readLimits.ts`. */

/** Bytes of one piece of a thread on its way to another machine. */
export const THREAD_TRANSFER_READ_LENGTH = 1024 * 1024

/** A conversation handed to another agent as text. Longer ones lose their beginning. */
export const CHAT_TRANSCRIPT_MAX_CHARS = 200_000

/** The tail of a background task's output that a host sends when asked for it. */
export const TASK_OUTPUT_MAX_CHARS = 200_000

/** Milliseconds after which a workflow that shows no progress counts as dead, though its manifest was read once. */
export const WORKFLOW_SEEN_MANIFEST_EXPIRY = 60 * 60_000

/** The list of a machine's drives or distributions. It is no folder, so nothing can be opened or created there. */
export const HOST_TOP_LEVEL_PATH = ':top-level:'
