const PREFIX = 'run-'

/** Of the message with which a run begins. */
export const runMessageId = (runId: string): string => `${PREFIX}${runId}`

/** Whether nobody has said this just now: it was written long ago, or by the host itself. */
export const isRunMessage = (itemId: string): boolean => itemId.startsWith(PREFIX)
