import { markRuntimeHistoryCoverageLost } from '../../runtime/history/historyScans.ts'
import { isRendererRuntimeInterestWireCovered } from '../../runtime/interests.ts'

/**
 * Detects omitted events that a thread still lacks. Hosts don't send the events of threads that no view
 * watches. If such a thread is watched later, its history must contain the omitted events. Otherwise, the
 * history is read again.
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
   * Recovers the thread if its history still lacks the newest omitted event. `coveredSequence` is the number
   * of the newest event that the history is known to contain.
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
