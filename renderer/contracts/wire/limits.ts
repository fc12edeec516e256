/* Sizes and times on which hosts and clients must agree. The limits of reads are in `readLimits.ts`. */

/** Size in bytes of one chunk when a thread moves to another machine. */
export const THREAD_TRANSFER_READ_LENGTH = 1024 * 1024

/** Maximum length of a conversation that is passed to another agent as text. Longer ones lose their start. */
export const CHAT_TRANSCRIPT_MAX_CHARS = 200_000

/** Maximum length of a background task's output in a host's answer. Longer output is cut at the beginning. */
export const TASK_OUTPUT_MAX_CHARS = 200_000

/**
 * Time in milliseconds after which a workflow run counts as dead if it shows no activity. Only for runs whose
 * manifest (the file that describes the run) could be read at least once.
 */
export const WORKFLOW_SEEN_MANIFEST_EXPIRY = 60 * 60_000

/**
 * Stands for the list of drives on a Windows machine. This isn't a folder, so the user can't select it as a
 * project or create a folder in it.
 */
export const HOST_TOP_LEVEL_PATH = ':top-level:'
