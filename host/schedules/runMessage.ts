const PREFIX = 'run-'

/** Of the message with which a run begins. */
export const runMessageId = (runId: string): string => `${PREFIX}${runId}`

export const runIdOf = (itemId: string): string | undefined =>
  isRunMessage(itemId) ? itemId.slice(PREFIX.length) : undefined

/** Whether nobody has said this just now: it was written long ago, or by the host itself. */
export const isRunMessage = (itemId: string): boolean => itemId.startsWith(PREFIX)
