import { markRuntimeHistoryCoverageLost } from '../../runtime/history/historyScans.ts'
import { isRendererRuntimeInterestWireCovered } from '../../runtime/interests.ts'

/**
 * Hosts omit the events of threads that no view watches. When such a thread is watched after all, its history
 * must include the omitted messages. Otherwise events are missing, and the history is read again.
 */
export function createAwaitedSequences(options: {
  appliedSequence: (threadId: string) => number | undefined
  isRecovering: (threadId: string) => boolean
  recover: (threadId: string) => void
}) {
  const { appliedSequence, isRecovering, recover } = options
  const awaited = new Map<string, number>()
  const awaitedAtRecovery = new Map<string, number>()

  /**
   * Recovers the thread if the event that it waits for is missing. `coveredSequence`: the number of the
   * newest event that the thread's history is known to contain.
   */
  function check(threadId: string, coveredSequence?: number) {
    const sequence = awaited.get(threadId)
    if (sequence === undefined || isRecovering(threadId)) return
    const applied = Math.max(coveredSequence ?? 0, appliedSequence(threadId) ?? 0)
    // No event of the thread was applied yet. Its first history read will show whether anything is missing.
    if (applied === 0) return
    if (applied >= sequence) awaited.delete(threadId)
    else if (isRendererRuntimeInterestWireCovered(threadId)) recover(threadId)
  }

  return {
    check,
    noteOmission(threadId: string, sequence: number | undefined) {
      markRuntimeHistoryCoverageLost(threadId)
      if (sequence === undefined) return
      if (!isRecovering(threadId) && !isRendererRuntimeInterestWireCovered(threadId)) return
      awaited.set(threadId, Math.max(sequence, awaited.get(threadId) ?? 0))
      check(threadId)
    },
    noteRecoveryStart(threadId: string) {
      const sequence = awaited.get(threadId)
      if (sequence === undefined) awaitedAtRecovery.delete(threadId)
      else awaitedAtRecovery.set(threadId, sequence)
    },
    /**
     * Call when a read of the thread's history has finished. The history contains all events that were
     * awaited when the read began.
     */
    noteRecovered(threadId: string) {
      check(threadId, awaitedAtRecovery.get(threadId))
      awaitedAtRecovery.delete(threadId)
    },
    clear() {
      awaited.clear()
      awaitedAtRecovery.clear()
    },
  }
}
