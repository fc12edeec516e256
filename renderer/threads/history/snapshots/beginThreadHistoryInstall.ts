import { heldThreads, noteLoopbackHistoryCoverage } from '../../events/heldThreads.ts'
import { getRuntimeEventPipeline } from '../../events/getRuntimeEventPipeline.ts'

export type ThreadHistoryInstall = {
  /** The snapshot is installed; events through its number are in it, and dropped where they still wait. */
  complete: (snapshotSeq: number) => void
  /** Does nothing after `complete`. */
  cancel: () => void
}

/**
 * Holds back a thread's events from before its history is read until the answer is installed, so that each event is
 * either in the answer or comes after it. Prompts for the user still come at once.
 */
export function beginThreadHistoryInstall(threadId: string, signal?: AbortSignal): ThreadHistoryInstall {
  const release = heldThreads.hold(threadId)
  let hasEnded = false
  const end = (coveredSequence?: number) => {
    if (hasEnded) return
    hasEnded = true
    signal?.removeEventListener('abort', cancel)
    release()
    noteLoopbackHistoryCoverage(threadId, coveredSequence)
  }
  const cancel = () => end()
  signal?.addEventListener('abort', cancel)
  if (signal?.aborted) end()
  return {
    complete(snapshotSeq) {
      if (hasEnded) return
      end(snapshotSeq)
      // A thread that had been given up can go on from here.
      getRuntimeEventPipeline().noteAuthoritativeBaselines([threadId])
    },
    cancel,
  }
}

/** Whether the thread's events wait now. */
export const areRuntimeFramesHeld = (threadId: string): boolean => heldThreads.has(threadId)
