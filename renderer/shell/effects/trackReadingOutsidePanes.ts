import { acknowledgeSeenThreads } from './acknowledgeSeenThreads.ts'

/**
 * For each thread that is shown outside the panes, a function that returns whether the user can read it now.
 */
const shown = new Map<string, () => boolean>()

export const isReadOutsidePanes = (threadId: string): boolean => shown.get(threadId)?.() === true

/**
 * Call it for a thread that the user reads outside the panes, so that there are no notifications for it.
 * Returns a function that ends this.
 */
export function trackReadingOutsidePanes(threadId: string, isInSight: () => boolean): () => void {
  shown.set(threadId, isInSight)
  const stop = acknowledgeSeenThreads(threadId, isInSight)
  return () => {
    shown.delete(threadId)
    stop()
  }
}
