import { acknowledgeSeenThreads } from './acknowledgeSeenThreads.ts'

/** By thread, whether the user can read it now. */
const shown = new Map<string, () => boolean>()

export const isReadBesidePanes = (threadId: string): boolean => shown.get(threadId)?.() === true

/** For a thread that the user reads where no pane shows it: nobody needs to be told of its answers. The result ends that. */
export function readBesidePanes(threadId: string, isInSight: () => boolean): () => void {
  shown.set(threadId, isInSight)
  const stop = acknowledgeSeenThreads(threadId, isInSight)
  return () => {
    shown.delete(threadId)
    stop()
  }
}
