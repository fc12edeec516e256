import { getRuntimeEventPipeline } from '../../events/getRuntimeEventPipeline.ts'

export type ThreadHistoryInstall = {
  /**
   * Call once the snapshot is installed. Drops the held events up to `snapshotSeq`, which the
   * snapshot contains.
   */
  complete: (snapshotSeq: number) => void
  /** No-op after `complete`. */
  cancel: () => void
}

/**
 * Holds back a thread's events until its history is read and installed, so that each event is either part of
 * the history or applied after it. Call it before the read. Requests to the user aren't held back.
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
      // Release events that are still waiting for this history, for example because all attempts to recover
      // the thread had failed.
      pipeline.noteAuthoritativeBaselines([threadId])
    },
    cancel,
  }
}
