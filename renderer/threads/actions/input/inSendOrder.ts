/** A composer's messages have a line of their own, in which they wait for their files. */
export const composerLine = (threadId: string) => `composer ${threadId}`

/** The end of each thread's line. */
const lastSends = new Map<string, Promise<unknown>>()

export const isSending = (threadId: string): boolean => lastSends.has(threadId)

/**
 * Runs a send once the host has answered the thread's earlier ones, well or badly. Each waits for a checkpoint and goes
 * in a request of its own, so side by side they would overtake each other.
 */
export function inSendOrder<Result>(threadId: string, send: () => Promise<Result>): Promise<Result> {
  const sent = lastSends.get(threadId)?.then(send) ?? send()
  const leaveLine = () => lastSends.get(threadId) === ended && lastSends.delete(threadId)
  const ended: Promise<unknown> = sent.then(leaveLine, leaveLine)
  lastSends.set(threadId, ended)
  return sent
}
