/* Sizes and times on which hosts and clients must agree. The limits of reads are in `readLimits.ts`. */

/** Size in bytes of one chunk when a thread moves to another machine. */
export const THREAD_TRANSFER_READ_LENGTH = 1024 * 1024

/** Maximum length of a conversation that is passed to another agent as text. Longer ones lose their start. */
export const CHAT_TRANSCRIPT_MAX_CHARS = 200_000

/** Maximum length of a background task's output in a host's answer. Longer output is cut at the beginning. */
export const TASK_OUTPUT_MAX_CHARS = 200_000

/**
 * Time in milliseconds after which a workflow without any activity counts as dead, if its manifest (the file
 * that describes its run) was read before.
 */
export const WORKFLOW_SEEN_MANIFEST_EXPIRY = 60 * 60_000

/**
 * Stands for the list of a machine's drives or distributions. This isn't a folder, so nothing can be opened
 * or created there.
 */
export const HOST_TOP_LEVEL_PATH = ':top-level:'
