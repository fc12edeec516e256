const PREFIX = 'run-'

/** Returns the item id of the message that begins a run. */
export const runMessageId = (runId: string): string => `${PREFIX}${runId}`

export const runIdOf = (itemId: string): string | undefined =>
  isRunMessage(itemId) ? itemId.slice(PREFIX.length) : undefined

/** Whether the host has sent the message by itself, for instance for a schedule, rather than the user. */
export const isRunMessage = (itemId: string): boolean => itemId.startsWith(PREFIX)
