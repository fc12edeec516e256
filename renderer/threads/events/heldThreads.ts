import { createHolders } from '../../state/app/holders.ts'

/*
 * While the answer to a history read is on its way, the events of its thread wait. Otherwise some would be applied that
 * are in the answer as well, and others be lost because the items they belong to come with it.
 */

/** Threads whose events wait. Tell `noteLoopbackHistoryCoverage` after letting go. */
export const heldThreads = createHolders()

type Listener = (threadId: string, sequence: number | undefined) => void
const listeners = new Set<Listener>()

/** The thread's events can go on; those through `sequence` are in its history already. */
export function noteLoopbackHistoryCoverage(threadId: string, sequence?: number): void {
  for (const listener of listeners) listener(threadId, sequence)
}

export function subscribeLoopbackHistoryCoverage(listener: Listener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
