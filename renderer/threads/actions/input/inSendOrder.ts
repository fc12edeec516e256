/**
 * Key of the queue in which a composer's messages wait until their files are uploaded. It is separate from
 * the queue for sending.
 */
export const composerLine = (threadId: string) => `composer ${threadId}`

/** The last send of each queue. */
const lastSends = new Map<string, Promise<unknown>>()

export const isSending = (threadId: string): boolean => lastSends.has(threadId)

/**
 * Runs a send once the earlier ones of the same queue have settled. Each send waits for a checkpoint and uses
 * a separate request, so in parallel they could overtake each other.
 */
export function inSendOrder<Result>(threadId: string, send: () => Promise<Result>): Promise<Result> {
  const sent = lastSends.get(threadId)?.then(send) ?? send()
  const leaveLine = () => lastSends.get(threadId) === ended && lastSends.delete(threadId)
  const ended: Promise<unknown> = sent.then(leaveLine, leaveLine)
  lastSends.set(threadId, ended)
  return sent
}
