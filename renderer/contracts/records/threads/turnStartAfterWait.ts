/**
 * From when a turn counts once its agent has waited for the user: what it says of its length is the agent's time. A question
 * that was asked in the evening would else make it a night's work.
 */
export function turnStartAfterWait(startedAt: string | undefined, waitedMs = 0): string | undefined {
  return startedAt && waitedMs > 0 ? new Date(Date.parse(startedAt) + waitedMs).toISOString() : startedAt
}
