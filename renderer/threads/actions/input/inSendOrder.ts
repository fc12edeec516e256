/**
 * Key of the queue in which a composer's messages wait until their files are uploaded. It is separate from
 * the queue for sending.
 */
export const composerLine = (threadId: string) => `composer ${threadId}`

/** The last send of each queue. */
const lastSends = new Map<string, Promise<unknown>>()

export const isSending = (threadId: string): boolean => lastSends.has(threadId)

/**
 * Runs a send once all earlier sends of the same queue have ended. Otherwise, messages could overtake each
 * other, because each waits for its own checkpoint and uses its own request.
 */
export function inSendOrder<Result>(threadId: string, send: () => Promise<Result>): Promise<Result> {
  const sent = lastSends.get(threadId)?.then(send) ?? send()
  const leaveLine = () => lastSends.get(threadId) === ended && lastSends.delete(threadId)
  const ended: Promise<unknown> = sent.then(leaveLine, leaveLine)
  lastSends.set(threadId, ended)
  return sent
}
