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
  const pipeline = getRuntimeEventPipeline()
  const release = pipeline.holdThread(threadId)
  let hasEnded = false
  const end = (coveredSequence?: number) => {
    if (hasEnded) return
    hasEnded = true
    signal?.removeEventListener('abort', cancel)
    release(coveredSequence)
  }
  const cancel = () => end()
  signal?.addEventListener('abort', cancel)
  if (signal?.aborted) end()
  return {
    complete(snapshotSeq) {
      if (hasEnded) return
      end(snapshotSeq)
      // A thread that had been given up can go on from here.
      pipeline.noteAuthoritativeBaselines([threadId])
    },
    cancel,
  }
}
